import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Server, utils } from "ssh2";
import { expect, onTestFinished, test, vi } from "vitest";
import { signIn } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService } from "../../testing.ts";

/** One in 256 pairs that the library makes is malformed, and none of its own functions reads it. */
function newKeys(): { private: string; public: string } {
  const keys = utils.generateKeyPairSync("ed25519");
  return utils.parseKey(keys.private) instanceof Error ? newKeys() : keys;
}

/** A machine on which the owner of `publicKey` may run commands, as git does. */
async function startSshServer(publicKey: string): Promise<number> {
  const hostKey = newKeys().private;
  const allowed = utils.parseKey(publicKey);
  if (allowed instanceof Error) throw allowed;
  const server = new Server({ hostKeys: [hostKey] }, (client) => {
    client.on("authentication", (context) => {
      const isAllowed =
        context.method === "publickey" &&
        context.key.data.equals(allowed.getPublicSSH()) &&
        // The client asks first, and then proves that the key is its own.
        (!context.signature || allowed.verify(context.blob, context.signature));
      if (isAllowed) context.accept();
      else context.reject(["publickey"]);
    });
    client.on("session", (accept) => {
      accept().on("exec", (accept, _reject, { command }) => {
        const stream = accept();
        const child = spawn("/bin/sh", ["-c", command]);
        stream.pipe(child.stdin);
        child.stdout.pipe(stream, { end: false });
        child.once("close", (code) => {
          stream.exit(code ?? 1);
          stream.end();
        });
      });
    });
    client.on("error", () => {});
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test("an ssh key opens the repositories of another machine", async () => {
  const folder = mkdtempSync(join(tmpdir(), "ssh-clone-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // Each run has another host key.
  vi.stubEnv("GIT_SSH_COMMAND", `ssh -F none -o UserKnownHostsFile='${join(folder, "known")}'`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const service = await startTestService({ file: join(folder, "service.db") });
  onTestFinished(service.close);
  const { spaceId, token } = await signIn(service.url, "anna");
  const space_ids = JSON.stringify([spaceId]);
  service.writeRow("computers", "office", { space_ids, connection_state: "online" });
  const call = (path: string, body: object) =>
    ask(service.url, `POST /spaces/${spaceId}/git/${path}`, body, token);

  const keys = ["own", "other"].map(newKeys);
  const port = await startSshServer(keys[0]?.public ?? "");
  // It makes the repository that lies on the disk then.
  await fetch(`${service.url}/git/acme/notes.git/info/refs`);
  const repository = join(folder, "repositories/acme/notes.git");
  const connect = async (privateKey = "") => {
    const { body } = await call("credentials/ssh-key", { name: "Key", privateKey });
    return call("connect", {
      repoUrl: `ssh://git@127.0.0.1:${port}${repository}`,
      path: "notes",
      authMode: "credential",
      credentialId: body.id,
      checkoutComputerId: "office",
    });
  };

  const refused = await connect(keys[1]?.private);
  expect([refused.status, refused.body.error]).toEqual([
    409,
    expect.stringMatching(/^git@127.0.0.1: Permission denied/),
  ]);
  const { body } = await connect(keys[0]?.private);
  const sql = "SELECT branch, sync_error FROM drive_items WHERE id = ?";
  await vi.waitFor(
    () => expect(service.select(sql, [body.id])).toEqual([{ branch: "main", sync_error: null }]),
    10_000,
  );
});
