/*
 * Plays threads between a remote side and a device that syncs them, and checks which turns the
 * device's view then holds. The helpers at the top prepare a finished thread of a known length and
 * load one older page, and the expected ranges follow from root pages of ten turns. Rows reach the
 * view asynchronously, so cases wait or poll before they compare. Only the scroll window is tested
 * by itself, without a device.
 */
import { expect, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation, textsOf } from "../../../../../tests/helpers/thread-device.ts";
import type { Thread } from "../thread.ts";
import { RecencyScrollWindow } from "./recency-scroll-window.ts";

/** The message that asks for the history is turn 1, so "question N" is turn N + 1. */
async function withHistory(count: number) {
  const conversation = await startConversation();
  await conversation.remote.finish(conversation.remote.post(`[mock:history,${count}]`));
  const device = await conversation.openDevice();
  return { ...conversation, device, thread: await device.open() };
}

const turnsOf = ({ view }: Thread) => [...new Set(view.messages.map((row) => row.turn_order))];
const range = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, n) => from + n);

/**
 * The promise settles once the older page is held, not when it is read, so the wait for
 * loadingOlder is what makes its rows visible to the caller.
 */
async function loadOlder({ history }: Thread) {
  await history.loadOlder();
  await until(() => !history.loadingOlder);
}

test("a window grows by whole pages, down to the oldest position", () => {
  const window = new RecencyScrollWindow(10);
  // The window starts with page 40, which covers turns from 31. The first grow sets the scrolled
  // position to 31 - 10 = 21; the third is clamped to the oldest position, 3, so the fourth finds
  // nothing left.
  const grown = [1, 2, 3, 4].map(() => [window.grow(35, 3), window.coveredOldest(35, 3)]);
  expect(grown).toEqual([
    [true, 21],
    [true, 11],
    [true, 3],
    [false, 3],
  ]);
  expect(window.pageEnds(35, 3)).toEqual([40, 30, 20, 10]);
  expect(window.pageEnds(null, 3)).toEqual([]);
});

test("opens at the newest page, and leads back page by page", async () => {
  const { thread } = await withHistory(34);
  expect(turnsOf(thread)).toEqual(range(31, 35));
  await loadOlder(thread);
  expect(turnsOf(thread)).toEqual(range(21, 35));
  while (thread.history.hasMoreAbove) await loadOlder(thread);
  expect(turnsOf(thread)).toEqual(range(1, 35));
  // Each of the 35 turns has a question and an answer.
  expect(thread.view.messages).toHaveLength(70);

  thread.history.resetToNewestWindow();
  expect([turnsOf(thread), thread.history.hasMoreAbove]).toEqual([range(31, 35), true]);
});

test("messages that were deleted and are back show again, though sync brought them first", async () => {
  const { device, thread } = await withHistory(2);
  const { instant } = device.runtime;
  const shown = textsOf(thread);
  const ids = thread.view.messages.map(({ id }) => id);
  const tellReturn = () =>
    instant.handleBatch(ids.map((id) => ({ op: "insert", table: "messages", id, row: {} })));
  // Both ways back are tried: an insert for each id, and dropping all remembered deletions at
  // once.
  for (const comeBack of [tellReturn, () => instant.forgetDeletions()]) {
    instant.handleBatch(ids.map((id) => ({ op: "delete", table: "messages", id })));
    await until(() => textsOf(thread).length === 0);
    comeBack();
    await until(() => textsOf(thread).length > 0);
    expect(textsOf(thread)).toEqual(shown);
  }
});

test("older pages whose turns are over keep no live query", async () => {
  const { device, thread } = await withHistory(60);
  const { db } = device.runtime;
  const watchRows = db.watchRows.bind(db);
  const running = new Set<unknown>();
  // The spy is set after the thread has opened, so it counts the queries of the older pages loaded
  // below. Each stop function leaves the set as it runs, and the delete keeps it from running
  // twice.
  vi.spyOn(db, "watchRows").mockImplementation((...query) => {
    const stop = watchRows(...query);
    running.add(stop);
    return () => running.delete(stop) && stop();
  });
  while (thread.history.hasMoreAbove) await loadOlder(thread);
  await expect.poll(() => running.size).toBe(0);
});

test("keeps what is shown when the next page begins, but not in front of a gap", async () => {
  // Nine questions and the request make ten turns, a full page. The next post is turn 11 and moves
  // the newest page end from 10 to 20, one page on, so the old page is held: 22 messages.
  const { remote, thread } = await withHistory(9);
  await remote.finish(remote.post("[mock:multi-tool]"));
  await until(() => thread.view.messages.length === 22);
  expect(thread.history.hasMoreAbove).toBe(false);

  // This request is turn 12 and its questions run to turn 53. The newest end goes from 20 to 60,
  // which would leave a gap, so the window resets to turns 51 to 53.
  await remote.finish(remote.post("[mock:history,41]"));
  await until(() => textsOf(thread).at(-1) === "answer 41");
  expect(turnsOf(thread)).toEqual(range(51, 53));
});

test("opens at the newest page although the device knew the thread much shorter", async () => {
  const { thread } = await withHistory(60);
  thread.suspend();
  thread.clear();
  // The bounds go from a stale 2 to 61 while nothing is watched. Page ends 10 and 70 are too far
  // apart to hold the old page, so only turn 61 is open on resume.
  thread.history.setTurnBounds({ oldest_turn_order: 1, newest_turn_order: 2 });
  thread.history.setTurnBounds({ oldest_turn_order: 1, newest_turn_order: 61 });
  thread.resume();
  await until(() => thread.history.hydrated);
  expect([turnsOf(thread), thread.history.hasMoreAbove]).toEqual([[61], true]);
});

// The sent message is turn 1. With 12 questions the thread ends on the next page, with 41 at turn
// 42, several pages on, where the first page may no longer be open to replace the pending message.
test.each([12, 41])(
  "a message sent from here does not stay below %i later turns",
  async (count) => {
    const { openDevice, workUntil } = await startConversation();
    const thread = await (await openDevice()).open();
    await thread.startTurn({ text: `[mock:history,${count}]` });
    await workUntil(() => textsOf(thread).at(-1) === `answer ${count}`);
    expect(thread.view.pendingUserMessages).toEqual([]);
  },
);

// The turns lie in the first page, a middle one and the newest, with all pages open beforehand.
test.each([2, 24, 35])("follows an edit of turn %i that only sync tells of", async (turn) => {
  const { remote, thread } = await withHistory(34);
  while (thread.history.hasMoreAbove) await loadOlder(thread);
  const truncateFromMessageId = thread.view.messages.find((row) => row.turn_order === turn)?.id;
  await remote.finish(remote.post("[mock:multi-tool]", { truncateFromMessageId }));
  await expect
    .poll(() => thread.view.visibleMessages.map(({ id }) => id))
    .toEqual(remote.messages.map(({ id }) => id));
  // The replacement takes the number of the turn it cuts, so the thread ends exactly there.
  expect(turnsOf(thread)).toEqual(range(1, turn));
});

test("jumps to a message in either direction, and loads nothing on the way there", async () => {
  const { remote, thread, device } = await withHistory(600);
  // With two messages a turn, index 8 is the question of turn 5. Its page ends at 10; the
  // neighbour at 20 is held too, and the one at 0 is dropped.
  const messageId = String(remote.messages[8]?.id);
  await thread.history.prepareOpenTarget({ messageId });
  expect([thread.view.hasMessage(messageId), thread.history.openTargetReady]).toEqual([true, true]);
  await expect.poll(() => turnsOf(thread)).toEqual([...range(1, 20), 601]);
  expect(device.countOf(`GET /threads/${remote.id}`)).toBe(1);

  const { history } = thread;
  // Index 600 is turn 301, in the page that ends at 310, so 300 and 320 come along and turns 291
  // to 320 show.
  await history.ensureLoadedThrough(String(remote.messages[600]?.id));
  expect(turnsOf(thread)).toEqual([...range(1, 20), ...range(291, 320), 601]);
  expect(history.gaps).toEqual([
    { after: 20, before: 291 },
    { after: 320, before: 601 },
  ]);
  // The same gap is narrowed from both edges: page 330 from above, and page 600, which holds turn
  // 599 + 1, from below.
  for (const isReadFromBelow of [false, true]) {
    history.narrowGap({ after: 320, before: 601 }, isReadFromBelow);
  }
  await expect.poll(() => history.gaps.at(-1)).toEqual({ after: 330, before: 591 });

  // Page 600 adjoins the newest one, so it stays, while everything before the last gap goes.
  thread.display.scroll.requestPinToLatest();
  expect(turnsOf(thread)).toEqual(range(591, 601));
});

test("brings the older steps of a long reply page by page", async () => {
  const { remote, openDevice } = await startConversation();
  await remote.finish(remote.post("[mock:many-tools,200,0]"));
  const { history, view } = await (await openDevice()).open();
  const reply = () => view.messages[1];
  const oldestOrder = () => reply()?.segments[0]?.order;
  const { id = "", segment_count: count } = reply() ?? {};
  expect(reply()?.segments).toHaveLength(80);

  history.expandActivity(id, Number(count));
  expect(history.activityBoundaryStatus(id)).toBe("loading");
  // The page just before the 80 recent segments opens first. With 200 segments, say, the last
  // older order is 119, in page 2 of 40, which starts at order 80.
  await expect.poll(oldestOrder).toBe(Math.floor((Number(count) - 81) / 40) * 40);
  // Order 45 lies in page 1, orders 40 to 79, so page 0 is still left to load.
  await history.ensureSegmentLoaded(id, null, 45);
  expect([oldestOrder(), history.hasMoreActivity(id)]).toEqual([40, true]);
  await history.loadOlderActivity(id);
  await expect.poll(() => reply()?.segments.length).toBe(count);
  expect(history.hasMoreActivity(id)).toBe(false);
});
