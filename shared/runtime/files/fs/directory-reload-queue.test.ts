/*
 * Drives the reload queue with fake timers and reloads that the test ends by hand, to check its
 * quiet period, its limit of four and its clearing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DirectoryReloadQueue } from "./directory-reload-queue.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Reloads that last until the test ends them. */
function openQueue() {
  const running: { path: string; end(): void }[] = [];
  const reloaded: string[] = [];
  const queue = new DirectoryReloadQueue((_, path) => {
    reloaded.push(path);
    return new Promise((resolve) => running.push({ path, end: resolve }));
  });
  const endFirst = async () => {
    running.shift()?.end();
    // Advancing by zero lets the queue's code after its await run before the test goes on.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { queue, reloaded, endFirst };
}

test("reloads a directory once it is quiet, and once more when it changed meanwhile", async () => {
  const { queue, reloaded, endFirst } = openQueue();
  for (let change = 0; change < 3; change++) {
    queue.schedule("c", "a");
    // Each change restarts the 75 ms timer 1 ms before it fires, so 222 ms pass without a reload.
    await vi.advanceTimersByTimeAsync(74);
  }
  expect(reloaded).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(reloaded).toEqual(["a"]);

  queue.schedule("c", "a");
  queue.schedule("c", "a");
  // Changes during a reload only mark it dirty. The quiet period starts when that reload ends,
  // however long ago they came.
  await vi.advanceTimersByTimeAsync(1000);
  await endFirst();
  await vi.advanceTimersByTimeAsync(74);
  expect(reloaded).toEqual(["a"]);
  await vi.advanceTimersByTimeAsync(1);
  expect(reloaded).toEqual(["a", "a"]);
  await endFirst();
  await vi.advanceTimersByTimeAsync(1000);
  expect(reloaded).toHaveLength(2);
});

test("runs four at a time, and none of a container that was closed", async () => {
  const { queue, reloaded, endFirst } = openQueue();
  for (const path of "abcdef") queue.schedule(path === "f" ? "closed" : "c", path);
  await vi.advanceTimersByTimeAsync(75);
  expect(reloaded.join("")).toBe("abcd");
  queue.clearContainer("closed");
  // The first end frees a slot for "e". The second finds nothing waiting, as "f" was removed with
  // its container.
  await endFirst();
  await endFirst();
  expect(reloaded.join("")).toBe("abcde");
  queue.schedule("c", "g");
  queue.close();
  await vi.advanceTimersByTimeAsync(1000);
  await endFirst();
  expect(reloaded.join("")).toBe("abcde");
});
