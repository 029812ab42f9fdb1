/*
 * Asks the rpc route over HTTP and compares each answer with a status, a body or what lies on the
 * disk. One service, one signed-in user and one folder on disk serve the whole run, so what a test
 * writes is still there for the next. The row of the computer "office" is written anew before each
 * test, which needs the user and her space from the setup.
 */
import { execFile } from "node:child_process";
import { mkdirSync, readFileSync } from "node:fs";
import { request } from "node:http";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { computerScript } from "../../../tests/helpers/programs.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { registerDevice } from "./testing.ts";

let service: TestService;
let anna: TestUser;
/** The part of the computer's disk that belongs to the space. */
let disk: string;

beforeAll(async () => {
  // Set before the service starts, so that the shell test can tell whether a command inherits the
  // service's environment.
  vi.stubEnv("SERVICE_TEST_SECRET", "secret");
  service = await startTestService({ computerScript: await computerScript() });
  anna = await signIn(service.url, "anna");
  const [{ folder }] = (await ask(service.url, "GET /dev/drive")).body;
  // Two folders up from the drive's folder, then down to the space: "/r/a/b" leads to
  // "/r/computers/office/" and the space id.
  disk = join(dirname(dirname(folder)), "computers", "office", anna.spaceId);
  // A later test makes a folder in here without `recursive`, which needs this one to exist.
  mkdirSync(disk, { recursive: true });
});
// Takes back the "offline" that a test may have left.
beforeEach(() => setState("online"));
afterAll(async () => {
  vi.unstubAllEnvs();
  await service.close();
});

function setState(connection_state: string) {
  // JSON text, because `computerOf` looks for the space id together with its quotes.
  const space_ids = JSON.stringify([anna.spaceId]);
  service.writeRow("computers", "office", { type: "device", space_ids, connection_state });
}

/**
 * The path has anna's space whoever asks, so another user knocks at a space that is not theirs.
 */
function call(method: string, params: object, user = anna, computerId = "office") {
  const route = `POST /spaces/${anna.spaceId}/computers/${computerId}/rpc`;
  return ask(service.url, route, { method, params, timeoutMs: 30_000 }, user.token);
}

test("a file of a computer is written and read whole, whatever its bytes and length", async () => {
  // Base64 works in groups of three bytes: 0 gives no text, 1 leaves one byte over, and 200,003 is
  // 3 × 66,667 + 2, which leaves two.
  for (const length of [0, 1, 200_003]) {
    // The remainder stays below 251 and so fits a byte. Place 15 gives 225, which as a byte of its
    // own is no valid UTF-8.
    const bytes = Buffer.from(Uint8Array.from({ length }, (_, place) => (place * place) % 251));
    const data = bytes.toString("base64");
    const written = await call("fs.write", { filePath: "/home/anna/a b", data });
    expect(written).toEqual({ status: 200, body: { result: { success: true } } });
    expect(readFileSync(join(disk, "home/anna/a b")).equals(bytes)).toBe(true);
    const { body } = await call("fs.read", { filePath: "/home/anna/a b" });
    // Compared as a boolean, so that a failure does not print some 266,000 characters.
    expect(body.result.data === data).toBe(true);
  }
});

test("a computer that is away or unknown says so", async () => {
  const file = { filePath: "missing" };
  // The computer is online here, so the failure is about the file and not about reaching it.
  expect(await call("fs.read", file)).toMatchObject({
    status: 422,
    body: { error: "file_not_found" },
  });
  expect((await call("fs.read", file, await signIn(service.url, "ben"))).status).toBe(404);
  expect((await call("fs.read", file, anna, "other")).status).toBe(404);
  setState("offline");
  expect(await call("fs.read", file)).toMatchObject({
    status: 503,
    body: { error: "computer_offline" },
  });
});

test("a command runs in the computer's shell, without the service's settings and within its time", async () => {
  const run = async (cmd: string, options = {}) => {
    // A refused call has no result and yields its status, so one helper serves both outcomes.
    const { status, body } = await call("process.exec", { cmd, ...options });
    return body.result ?? status;
  };
  // Only "é" may reach stderr: the second variable has to be empty for the command. Exit code 3 is
  // a result like any other, not a failure of the call.
  const inFolder = `cd "$HOME"; pwd; echo "$A$SERVICE_TEST_SECRET" >&2; exit 3`;
  expect(await run(inFolder, { env: { A: "é" } })).toEqual({
    stdout: `${disk}\n`,
    stderr: "é\n",
    exitCode: 3,
  });
  // The same folder is then named from the disk, from "~" and by its full path, with a space in
  // its name each time.
  mkdirSync(join(disk, "a b"));
  expect(await run("pwd", { cwd: "a b" })).toMatchObject({ stdout: `${disk}/a b\n` });
  expect(await run("pwd", { cwd: "~/a b" })).toMatchObject({ stdout: `${disk}/a b\n` });
  expect(await run("pwd", { cwd: join(disk, "a b") })).toMatchObject({ stdout: `${disk}/a b\n` });
  expect(await run("pwd", { cwd: "gone" })).toBe(422);

  // One byte more than 2 ** 20, so exactly the last one is cut off and stderr has to say so.
  const long = await run("head -c 1048577 /dev/zero");
  expect(long.stdout.length).toBe(2 ** 20);
  expect(long.stderr).toContain("truncated after 1048576 bytes");

  // The answer waits for all that the command has started.
  expect(await run("sleep 60 & wait", { timeout: 200 })).toBe(422);
});

test("a command is for callers on this machine alone", async () => {
  const statusFor = (headers: Record<string, string>) =>
    new Promise((resolve, reject) => {
      // The body is plain ASCII, so its length in characters is also its length in bytes.
      const body = JSON.stringify({ method: "process.exec", params: { cmd: "true" } });
      const asked = request(`${service.url}/spaces/${anna.spaceId}/computers/office/rpc`, {
        method: "POST",
        headers: {
          Authorization: `Bearer ${anna.token}`,
          "Content-Length": String(body.length),
          ...headers,
        },
      });
      // `resume` throws the body away, so that the connection does not wait for a reader.
      asked.once("response", (answer) => resolve(answer.resume().statusCode));
      asked.once("error", reject).end(body);
    });
  // The same request without further headers passes, so the refusals below come from the headers
  // alone.
  expect(await statusFor({})).toBe(200);
  const passedOn: Record<string, string>[] = [
    { Host: "tovane.example" },
    { "X-Forwarded-For": "10.0.0.1" },
    { Forwarded: "for=10.0.0.1" },
  ];
  // The headers stand in both pairs so that a failure shows which of them it was.
  for (const headers of passedOn)
    expect([headers, await statusFor(headers)]).toEqual([headers, 403]);
});

test("a computer says what was set for it, with a program and without", async () => {
  const { id } = await registerDevice(service.url, anna);
  await ask(service.url, "POST /dev/computer", { computerId: id, connection_state: "online" });
  await call("fs.stat", { filePath: "~" });
  for (const computerId of ["office", id]) {
    const answer = { computerId, method: "daemon.weather" };
    const play = (next: object) =>
      ask(service.url, "POST /dev/device-method", { ...answer, ...next });
    // The name is the same on both computers, so only the computer id decides whose answer comes
    // back.
    const asked = async () => (await call(answer.method, {}, anna, computerId)).body;
    // Good for one call: the second one must find no result any more.
    await play({ result: { version: "2" }, times: 1 });
    expect(await asked()).toEqual({ result: { version: "2" } });
    expect(await asked()).not.toHaveProperty("result");
    await play({ error: "No network" });
    expect(await asked()).toMatchObject({ error: "No network" });
  }
});

test.skipIf(process.platform !== "linux" || process.getuid?.() !== 0)(
  "another user of the machine reaches no computer",
  async () => {
    // Both processes send the same request with the same token, so the user id is all that
    // differs. Starting a process as another user needs root, hence the condition above.
    const url = `${service.url}/spaces/${anna.spaceId}/computers/office/rpc`;
    const headers = JSON.stringify({ Authorization: `Bearer ${anna.token}` });
    const body = JSON.stringify({ method: "process.exec", params: { cmd: "true" } });
    const request = `fetch("${url}", { method: "POST", headers: ${headers}, body: '${body}' })`;
    const script = `${request}.then(({ status }) => console.log(status))`;
    const run = promisify(execFile);
    // The working folder is "/", which the other user can enter too.
    const statusFor = async (uid: number) =>
      (await run(process.execPath, ["-e", script], { uid, cwd: "/" })).stdout.trim();
    expect([await statusFor(0), await statusFor(65_534)]).toEqual(["200", "403"]);
  },
);
