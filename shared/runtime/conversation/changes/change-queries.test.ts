/*
 * Checks the store of turn changes by delivering rows through `index.setPaths` and watching what
 * loads and what observers hear. Where diffs matter, a stub for `readSnapshot` logs each read and
 * an autorun asks for the thread's diffs, so the log shows what was queued, skipped or loaded
 * again.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { HeldDiffs } from "./held-diffs.ts";
import { testChangePath } from "./testing.ts";
import type { TurnChangePath } from "./turn-change.ts";
import { TurnChangesStore } from "./turn-changes-store.ts";

const text = new TextEncoder().encode("text");

function storeWithSnapshots(read: (path: string) => Promise<Uint8Array>) {
  const runtime = testRuntime();
  const changes = new TurnChangesStore(runtime);
  const reads: string[] = [];
  changes.service.readSnapshot = (_, path, version) => {
    reads.push(`${path.split("/").at(-1)} ${version}`);
    return version === "after" ? read(path) : Promise.resolve(null);
  };
  onTestFinished(autorun(() => changes.diffs.ensureForThread("thread")));
  return { changes, reads, server: runtime.server };
}

test("loads the diffs of 200 files four at a time, newest first, and each snapshot once", async () => {
  let [running, most] = [0, 0];
  const { changes, reads } = storeWithSnapshots(async () => {
    most = Math.max(most, ++running);
    await new Promise(setImmediate);
    running--;
    return text;
  });
  const rows = Array.from({ length: 200 }, (_, index) => testChangePath(`${index}.txt`));
  changes.index.setPaths(rows);
  // Arrives while the first loads run; `triedAt` keeps those from being queued twice. The picture
  // is not read as text, so the line counts still end at 200.
  changes.index.setPaths([testChangePath("photo.png"), ...rows]);

  await vi.waitUntil(() => changes.diffs.lineStats.size === 200, { timeout: 10_000 });
  expect(most).toBe(4);
  expect(reads).toEqual(rows.toReversed().flatMap(({ id }) => [`${id} before`, `${id} after`]));
});

test("tries a failed diff again when its row changes or the line is back, and not before", async () => {
  const { changes, reads, server } = storeWithSnapshots(async (path) => {
    if (path.endsWith("bad")) throw new Error("No snapshot");
    return text;
  });
  const tries = () => reads.filter((read) => read === "bad after").length;
  // Each call needs a new `otherId`: `lineStats` keeps the old ones, so the wait would end at
  // once. The bad file never gets counts to wait for.
  const deliver = async (updatedAt: number, otherId: string) => {
    changes.index.setPaths([testChangePath("bad", { updatedAt }), testChangePath(otherId)]);
    await vi.waitUntil(() => changes.diffs.lineStats.has(otherId), {
      interval: 1,
      timeout: 10_000,
    });
  };

  await deliver(1, "a");
  await deliver(1, "b");
  expect(tries()).toBe(1);
  await deliver(2, "c");
  expect(tries()).toBe(2);
  // While the service is out of reach, `mayLoad` forgets the failed try, so the file loads again
  // on recovery although its `updatedAt` is still 2.
  server.onNetworkError();
  server.onNetworkError();
  server.onNetworkRecovery();
  expect(tries()).toBe(3);
});

test("a delivery is heard only by those who read a message that it concerns", () => {
  const changes = new TurnChangesStore(testRuntime());
  const deliver = (...ids: string[]) =>
    changes.index.setPaths(ids.map((id) => testChangePath(id, { messageId: id[0] })));
  deliver("a1");
  const heard: (string | undefined)[] = [];
  onTestFinished(autorun(() => heard.push(changes.messageChangesFooter("a")?.label)));

  // Here `a1` is a new object with equal values; `keepUnchanged` puts the old one back, so the
  // group of message "a" stays the same and nothing is heard.
  deliver("a1", "b1");
  deliver("a1", "b1", "a2");
  deliver("b1");
  expect(heard).toEqual(["Changed 1 file", "Changed 2 files", undefined]);
});

test("an undo warns of later turns of its thread that still stand", () => {
  const changes = new TurnChangesStore(testRuntime());
  const path = "space/main/docs/a.md";
  const own = testChangePath("own", { path, createdAt: 2 });
  changes.index.setPaths([
    testChangePath("earlier", { path, messageId: "earlier" }),
    own,
    testChangePath("later", { path, messageId: "later", createdAt: 3, status: "accepted" }),
    testChangePath("undone", { path, messageId: "undone", createdAt: 4, status: "restored" }),
    testChangePath("other", { path, messageId: "other", threadId: "other", createdAt: 5 }),
  ]);
  // Only "later" counts: it comes after time 2 and, being accepted, still stands. The others are
  // earlier, restored or of another thread.
  expect(changes.restoreWarningForPathRows([own]).copy).toBe(
    "Undo 1 file? This will discard changes from 1 later turn",
  );
});

test("holds the diffs that are read and a few more, and loads one again that was let go", async () => {
  const { changes, reads } = storeWithSnapshots(async () => text);
  const { diffs, index } = changes;
  const rows = Array.from({ length: 200 }, (_, index) => testChangePath(`${index}.txt`));
  const [oldest, second] = rows as [TurnChangePath, TurnChangePath];
  const shown: (number | undefined)[] = [];
  onTestFinished(autorun(() => shown.push(diffs.read(oldest)?.hunks.length)));
  index.setPaths(rows);
  await vi.waitUntil(() => diffs.lineStats.size === 200, { timeout: 10_000 });
  // The oldest loads last, when 50 diffs are already held. It stays because it is read, and an
  // unread one gives way.
  expect(shown).toEqual([undefined, 1]);

  // The second was counted but let go for want of room, so reading it gives nothing at first and
  // queues a new load.
  const stop = autorun(() => shown.push(diffs.read(second)?.hunks.length));
  await vi.waitUntil(() => shown.length === 4);
  stop();
  expect(shown.slice(2)).toEqual([undefined, 1]);
  reads.length = 0;
  // `get` starts loads past the queue, and all calls look at what is held before any load ends: 50
  // are found, 150 are read.
  await Promise.all(rows.map((row) => diffs.get(row)));
  // Each takes two.
  expect(reads.length / 2).toBe(rows.length - HeldDiffs.roomFor);
});
