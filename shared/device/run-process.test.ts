import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { runProcess } from "./run-process.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "run-process-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Starts two processes, one of which does not mind being asked to end, and notes which. */
const script = `sh -c "trap '' TERM; sleep 60; sleep 60" & echo "$!,$$" > pids; wait`;

/** What has no parent left may stay listed as a zombie. */
const living = () => {
  const list = 'exec 2> /dev/null; ps -o stat= -p "$(cat pids)" | grep -v Z || true';
  return execFileSync("sh", ["-c", list], { cwd: folder, encoding: "utf8" });
};

test("what takes too long ends with all that it has started", async () => {
  const options = { cwd: folder, env: process.env, timeoutMs: 500 };
  expect(await runProcess("sh", ["-c", script], options)).toEqual({
    stdout: "",
    stderr: "sh was ended after 0.5 s.",
    exitCode: 124,
    timedOut: true,
  });
  await expect.poll(living).toBe("");
});

test("what was given up before it could begin ends at once", async () => {
  const options = { cwd: folder, env: process.env, timeoutMs: 60_000, signal: AbortSignal.abort() };
  expect(await runProcess("sleep", ["60"], options)).toMatchObject({ exitCode: 124 });
});

test("what has left the group holds nothing up, and can write on", async () => {
  const tool =
    "echo $$ > pids; for line in 1 2 3 4 5 6 7 8; do sleep 1; echo $line; done; echo > done";
  const options = { cwd: folder, env: process.env, timeoutMs: 100 };
  const start = `echo said; setsid sh -c '${tool}' &`;
  expect(await runProcess("sh", ["-c", start], options)).toMatchObject({
    stdout: expect.stringMatching(/^said\n/),
    timedOut: true,
  });
  expect(living()).not.toBe("");
  await expect.poll(() => existsSync(join(folder, "done")), { timeout: 20_000 }).toBe(true);
});

test("nothing outlives the process that has started it, however that ends", async () => {
  const program = `
    const { writeFileSync } = await import("node:fs");
    const { guardDraft, guardedFolder } = await import("${import.meta.dirname}/process-guard.ts");
    const { runProcess } = await import("${import.meta.dirname}/run-process.ts");
    writeFileSync("secret-place", guardedFolder());
    guardDraft(process.cwd() + "/a draft");
    writeFileSync("a draft", "");
    const options = { cwd: ".", env: process.env, timeoutMs: 60_000 };
    await runProcess("sh", ["-c", ${JSON.stringify(script)}], options);`;
  writeFileSync(join(folder, "program.mjs"), program);
  const tsx = import.meta.resolve("tsx");
  const options = { cwd: folder, stdio: "inherit" } as const;
  const parent = spawn(process.execPath, ["--import", tsx, "program.mjs"], options);
  await expect.poll(living, { timeout: 20_000 }).not.toBe("");
  const secretPlace = readFileSync(join(folder, "secret-place"), "utf8");
  const places = [secretPlace, join(folder, "a draft")];
  expect(places.map((place) => existsSync(place))).toEqual([true, true]);
  parent.kill("SIGKILL");
  await once(parent, "exit");
  await expect.poll(living, { timeout: 10_000 }).toBe("");
  expect(places.map((place) => existsSync(place))).toEqual([false, false]);
});

test("what was made in the place of a cleared folder stays, and nothing more comes there", async () => {
  const others = join(folder, "others");
  mkdirSync(others);
  writeFileSync(join(folder, "letter"), "");
  symlinkSync(join(folder, "letter"), join(others, "x.draft"));
  const program = `
    const { rmSync, symlinkSync, writeFileSync } = await import("node:fs");
    const { guardedFolder } = await import("${import.meta.dirname}/process-guard.ts");
    const { runProcess } = await import("${import.meta.dirname}/run-process.ts");
    const options = { cwd: ".", env: process.env, timeoutMs: 60_000 };
    const running = runProcess("sh", ["-c", ${JSON.stringify(script)}], options);
    const cleared = guardedFolder();
    rmSync(cleared, { recursive: true });
    symlinkSync("${others}", cleared);
    writeFileSync("places", cleared + "\\n" + guardedFolder());
    await running;`;
  writeFileSync(join(folder, "program.mjs"), program);
  const args = ["--import", import.meta.resolve("tsx"), "program.mjs"];
  const parent = spawn(process.execPath, args, { cwd: folder, stdio: "inherit" });
  await expect.poll(living, { timeout: 20_000 }).not.toBe("");
  await expect.poll(() => existsSync(join(folder, "places")), { timeout: 20_000 }).toBe(true);
  const [cleared = "", next = ""] = readFileSync(join(folder, "places"), "utf8").split("\n");
  onTestFinished(() => rmSync(cleared));
  expect([next === cleared, statSync(next).mode & 0o777]).toEqual([false, 0o700]);
  parent.kill("SIGKILL");
  await expect.poll(living, { timeout: 10_000 }).toBe("");
  await expect.poll(() => existsSync(next), { timeout: 10_000 }).toBe(false);
  expect([readdirSync(cleared), existsSync(join(folder, "letter"))]).toEqual([["x.draft"], true]);
});

test("a stream is cut where it becomes too long", async () => {
  const options = {
    cwd: folder,
    env: process.env,
    timeoutMs: 10_000,
    maxBytes: 4,
    input: "123456",
  };
  expect(await runProcess("cat", [], options)).toMatchObject({
    stdout: "1234",
    stderr: "truncated after 4 bytes",
    exitCode: 0,
  });
});

test.each([
  ["cat", ["a\0b"], ""],
  ["cat", ["x".repeat(2 ** 22)], ""],
  ["no-such-program", [], ""],
  ["cat", [], "no-such-folder"],
])("%s, when it can't be started, says so", async (program, args, place) => {
  const options = { cwd: join(folder, place), env: process.env, timeoutMs: 10_000 };
  const { exitCode, stderr } = await runProcess(program, args, options);
  expect([exitCode, stderr]).toEqual([127, expect.stringContaining("could not be started")]);
});
