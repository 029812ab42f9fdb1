/*
 * Runs scripts in Node.js processes of their own and judges them by exit code and output. The
 * tests run concurrently and share one temporary folder, and the servers opened on the way are
 * collected so that the end can close them.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo, Server } from "node:net";
import { createServer as createLine } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { afterAll, expect, test } from "vitest";
import { createSecret, proofFor, proofPath } from "#shared/device/server-proof.ts";

const folder = mkdtempSync(join(tmpdir(), "start-"));
const servers: Server[] = [];
/**
 * Resolved here because the last test runs its process in the temporary folder, from which the
 * bare name would not be found.
 */
const tsx = import.meta.resolve("tsx");

afterAll(() => {
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Port 0 lets the system pick a free one, which can be read only once the server listens.
 */
async function portOf(server: Server): Promise<string> {
  servers.push(server);
  await once(server.listen(0, "127.0.0.1"), "listening");
  return String((server.address() as AddressInfo).port);
}

test.concurrent("what keeps the service from starting is said before anything is built", async () => {
  createSecret(folder);
  // Answers with a proof for whatever follows proofPath in the address, made from the folder that
  // the started process also gets as SERVICE_DATA.
  const own: RequestListener = ({ url = "", socket }, answer) =>
    answer.end(proofFor(folder, socket, url.slice(proofPath.length)));
  const ownPort = await portOf(createServer(own));
  // Each entry belongs to the text at the same place in `said`. The third port speaks HTTP without
  // a proof, the fourth no HTTP at all.
  const settings = [
    { SERVICE_PORT: "468O" },
    { SERVICE_PORT: "0", MODEL_URL: "localhost:11434" },
    { SERVICE_PORT: await portOf(createServer((_, answer) => answer.end("Hello"))) },
    { SERVICE_PORT: await portOf(createLine((socket) => socket.end("220 Hello\r\n"))) },
    { SERVICE_PORT: ownPort },
  ];
  const starts = settings.map(async (variables) => {
    const env = { ...process.env, SERVICE_DATA: folder, ...variables };
    const args = ["--import", "tsx", "scripts/start.ts", "service"];
    // A non-zero exit rejects with an error that carries code, stdout and stderr, so catching it
    // yields the value to compare. A start that succeeded would have no code 1 and fail the match.
    return promisify(execFile)(process.execPath, args, { env }).catch((error) => error);
  });
  const said = [
    'SERVICE_PORT is "468O", which is no port.',
    'MODEL_URL is "localhost:11434", which is no address',
    "belongs to another program",
    "belongs to another program",
    `The service runs already, at http://127.0.0.1:${ownPort}, with the settings of its own start.`,
  ];
  expect(await Promise.all(starts)).toMatchObject(
    said.map((text) => ({ code: 1, stdout: "", stderr: expect.stringContaining(text) })),
  );
});

test.concurrent("what the terminal sets wins over the file of settings, also when it is empty", async () => {
  writeFileSync(join(folder, ".env"), "MODEL_URL=http://file.example\nMODEL=small\n");
  const args = ["--import", tsx, "--import", resolve("scripts/env-file.ts")];
  const script = "console.log([process.env.MODEL_URL, process.env.MODEL])";
  // MODEL_URL is set but empty, so a check for mere truthiness would let the file's address
  // through. MODEL comes from the file.
  const options = { cwd: folder, env: { ...process.env, MODEL_URL: "" } };
  const { stdout } = await promisify(execFile)(process.execPath, [...args, "-e", script], options);
  expect(stdout).toBe("[ '', 'small' ]\n");
});
