/*
 * Checks how storage work waits for a page, shares it and fails with it. A plain object plays the
 * page: a test starts work, then calls `join` by hand for a page that has opened, or `end` for one
 * that has closed. Timers are faked, so the wait before an unseen page closes takes no real time.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Cookie } from "../../contract.ts";
import { PartitionStorage } from "./partition-storage.ts";

/** The pages that open unseen are listed, and let go of by `end`. */
function emptyPartition() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const opened: { end(): void }[] = [];
  const stored: string[] = [];
  const page = {
    listCookies: async () => [],
    setCookie: async ({ name }: Cookie) => void stored.push(name),
    clearStorage: async () => void stored.splice(0),
  };
  const storage = new PartitionStorage(() => {
    const listeners: (() => void)[] = [];
    const end = () => {
      storage.leave(page);
      for (const listener of listeners) listener();
    };
    opened.push({ end });
    return { on: (_, listener) => listeners.push(listener), close: end };
  });
  const set = (name: string) =>
    storage.access((access) => access.setCookie({ url: "https://a.test/", name, value: "" }));
  return { opened, page, set, storage, stored };
}

test("one unseen page serves all that comes soon after each other", async () => {
  const { opened, page, set, storage, stored } = emptyPartition();
  const both = Promise.all([set("a"), set("b")]);
  // No page has joined, so both wait in the list until `join` runs them in order.
  expect(stored).toEqual([]);
  await storage.join(page);
  await both;
  // This is short of the 1000 ms after which an idle page closes, so "c" finds it still joined.
  await vi.advanceTimersByTimeAsync(500);
  await set("c");
  expect([stored, opened.length]).toEqual([["a", "b", "c"], 1]);

  // Now the timer has closed the page, and clearing needs a second one.
  await vi.advanceTimersByTimeAsync(5000);
  const clearing = storage.access((access) => access.clearStorage());
  expect(opened).toHaveLength(2);
  await storage.join(page);
  await clearing;
  expect(stored).toEqual([]);
});

test("what waits for a page fails when its window closes, and the next try opens another", async () => {
  const { opened, page, set, storage, stored } = emptyPartition();
  const first = set("a");
  opened[0]?.end();
  await expect(first).rejects.toThrow("The window has closed meanwhile.");
  const second = set("b");
  expect(opened).toHaveLength(2);
  await storage.join(page);
  await second;
  expect(stored).toEqual(["b"]);
});
