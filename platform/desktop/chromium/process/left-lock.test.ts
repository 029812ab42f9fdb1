/*
 * Plants Chromium locks in a temporary folder and checks which of them `removeLeftLock` takes
 * away. One folder is both the user data and Chromium's own, so note, lock and socket lie side by
 * side. The steps build on each other: the note and the socket's link stay for the calls that
 * follow.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { lstatSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { noteMachine, removeLeftLock } from "./left-lock.ts";

test("the lock of a killed Chromium goes when this machine has another name since, and no other lock", async () => {
  const folder = mkdtempSync(join(tmpdir(), "left-lock-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const lock = join(folder, "SingletonLock");
  // Linux gives out no pid as high as the default, so the check of the command line finds nothing
  // to keep the lock for.
  const outlasts = async (host: string, pid = 999_999_999) => {
    rmSync(lock, { force: true });
    symlinkSync(`${host}-${pid}`, lock);
    await removeLeftLock(folder, folder);
    return lstatSync(lock, { throwIfNoEntry: false }) !== undefined;
  };
  expect(await outlasts("hotel")).toBe(true);
  noteMachine(folder);
  expect(await outlasts("hotel")).toBe(false);
  expect(await outlasts(hostname())).toBe(true);

  // `argv0` puts the folder into the command line of a harmless `cat`, which is where
  // `removeLeftLock` looks for it.
  const running = spawn("cat", { argv0: `--user-data-dir=${folder}` });
  onTestFinished(() => void running.kill());
  // The system tells its command only once it has begun.
  running.stdin.write("?");
  await once(running.stdout, "data");
  expect(await outlasts("hotel", running.pid)).toBe(true);

  const socket = join(folder, "socket");
  const server = createServer((client) => client.destroy()).listen(socket);
  await once(server, "listening");
  symlinkSync(socket, join(folder, "SingletonSocket"));
  expect(await outlasts("hotel")).toBe(true);
  server.close();
  // The link still stands, but nobody answers behind it.
  expect(await outlasts("hotel")).toBe(false);

  writeFileSync(join(folder, "chromium-machine"), "another one");
  expect(await outlasts("hotel")).toBe(true);
});
