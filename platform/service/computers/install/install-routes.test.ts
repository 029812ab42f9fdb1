import { execFile, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { computerScript, machineEnvironment } from "../../../../tests/helpers/programs.ts";
import { Tokens } from "../../auth/tokens.ts";
import type { Database } from "../../database.ts";
import { sendAway, signInAsMember } from "../../spaces/testing.ts";
import { signIn } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService } from "../../testing.ts";

const patiently = { timeout: 20_000 };

test("a pasted command links this machine under the given name, once, for as long as its user is a member", async () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const env = machineEnvironment(home);
  const service = await startTestService({ computerScript: await computerScript() });
  onTestFinished(service.close);
  const anna = await signIn(service.url, "anna");
  const ben = await signInAsMember(service, anna, "ben");
  const askSpace = (route: string, body: object, { token } = ben) =>
    ask(service.url, route.replace(" ", ` /spaces/${ben.spaceId}/computers/`), body, token);
  const add = async () => {
    const { body } = await askSpace("POST add-remote", { label: "Build server" });
    return body.computerId as string;
  };
  const rowOf = (id: string) => service.select("SELECT * FROM computers WHERE id = ?", [id])[0];
  const paste = (id: string, payload = rowOf(id)?.provider_payload) => {
    const command = `curl -fsSL ${service.url}/install | sh -s -- --token ${JSON.parse(String(payload)).token}`;
    return new Promise<string>((resolve) => {
      execFile("sh", ["-c", command], { env }, (_, stdout, stderr) => resolve(stdout + stderr));
    });
  };

  const id = await add();
  const payload = rowOf(id)?.provider_payload;
  expect(rowOf(id)).toMatchObject({ provider_phase: "preparing", connection_state: "offline" });
  expect(await paste(id)).toContain('"Build server"');
  const online = { provider_phase: "ready", provider_payload: null, connection_state: "online" };
  await expect.poll(() => rowOf(id), patiently).toMatchObject(online);
  const params = { cmd: 'echo "$HOME"; echo $PPID' };
  const { body } = await askSpace(`POST ${id}/rpc`, { method: "process.exec", params });
  const [folder, first] = body.result.stdout.split("\n");
  expect(folder).toBe(home);

  // As when the machine restarts.
  process.kill(Number(first));
  await expect.poll(() => rowOf(id)?.connection_state, patiently).toBe("offline");
  expect((await askSpace(`POST ${id}/repair`, {})).body).toEqual({ needsCommand: true });
  expect(rowOf(id)?.provider_payload).toContain("install_token");
  const cronLines = () => readFileSync(join(home, "crontab"), "utf8");
  spawn("sh", ["-c", cronLines().replace("@reboot", "exec")], {
    env: { HOME: home },
    stdio: "ignore",
  });
  await expect.poll(() => rowOf(id), patiently).toMatchObject(online);
  const again = await askSpace(`POST ${id}/rpc`, { method: "process.exec", params });
  const pid = Number(again.body.result.stdout.split("\n")[1]);
  const isRunning = () => {
    try {
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  onTestFinished(() => void (isRunning() && process.kill(pid)));
  expect(await paste(id, payload)).toBe("This install token has been used.\n");

  // Else it could link others, which would stay when it leaves.
  const tokens = new Tokens({ all: service.select } as unknown as Database, service.clock, 900);
  const asMachine = { ...ben, token: await tokens.sign(id) };
  expect((await askSpace("POST add-remote", { label: "Other" }, asMachine)).status).toBe(403);

  const late = await add();
  service.clock.time += 25 * 3_600_000;
  expect(await paste(late)).toBe("This install token has expired.\n");
  service.clock.time -= 25 * 3_600_000;

  const unused = rowOf(await add())?.provider_payload;
  await sendAway(service, anna, ben);
  expect(await paste("", unused)).toBe("This install token belongs to no computer.\n");
  await expect.poll(isRunning, patiently).toBe(false);
  expect(cronLines()).not.toContain("@reboot");
}, 60_000);
