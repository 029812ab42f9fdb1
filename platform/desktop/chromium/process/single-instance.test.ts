/*
 * Lets three instances ask at once for a folder with a dead socket: one gets the lock and receives
 * what the other two hand over. The owner then ends, and a fourth has to wait for its release.
 */
import { chmodSync, mkdtempSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { SingleInstance } from "./single-instance.ts";

test("one of several programs takes the lock that a killed one has left, and the next waits for its end", async () => {
  const folder = mkdtempSync(join(tmpdir(), "instance-"));
  // `mkdtempSync` makes a folder that is closed already, so it is opened for `request` to close.
  chmodSync(folder, 0o755);
  // Nobody listens there, as on the socket of a killed program.
  writeFileSync(join(folder, "program.sock"), "");
  const received: unknown[] = [];
  const programs = [1, 2, 3].map(() => new SingleInstance(({ data }) => received.push(data)));
  const locks = await Promise.all(
    programs.map((program, data) => program.request(folder, { argv: [], data })),
  );
  expect(locks.filter(Boolean)).toHaveLength(1);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(received.sort()).toEqual([0, 1, 2].filter((data) => !locks[data]));

  const owner = programs[locks.indexOf(true)] as SingleInstance;
  owner.end();
  const next = new SingleInstance(() => {});
  const isNext = next.request(folder, { argv: [], data: 3 });
  // An ending owner still listens but no longer answers "taken", so the fourth neither gives up
  // nor replaces it.
  expect(await Promise.race([isNext, wait(100)])).toBeUndefined();
  owner.release();
  expect(await isNext).toBe(true);
  expect(received).toHaveLength(2);
  next.release();
});
