/*
 * Checks how `ThreadView` combines synced rows, pending user messages and a streaming reply into
 * one visible list. The helpers build a small conversation in which `a` answers `q`, and the tests
 * feed it in as sync and the stream would, in varying order. What they compare is the visible ids,
 * the segments of the last message, and in one case object identity, because observers depend on
 * unchanged rows staying the same objects.
 */
import { expect, test } from "vitest";
import type { ToolCallStatus } from "../../../../types/chat.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Segment } from "../records/segments.ts";
import { userMessage } from "../stream/testing.ts";
import { ThreadView } from "./thread-view.ts";

const text = (content: string, order = 0): Segment => ({ type: "text", content, order });
/**
 * The id and order are fixed, so two of these with different statuses stand for one call at two
 * moments.
 */
const call = (status: ToolCallStatus): Segment => ({
  type: "tool_call",
  id: "call",
  name: "fs",
  input: {},
  status,
  order: 1,
});
/**
 * The turn number follows the message order unless a test gives its own.
 */
const asked = (id: string, order: number, turn = order) =>
  userMessage(id, { global_message_order: order, turn_order: turn });
const reply = (id: string, to: string, more: Partial<ThreadMessage> = {}): ThreadMessage => ({
  id,
  role: "assistant",
  created_at: 0,
  reply_to_message_id: to,
  segments: [text(id)],
  ...more,
});
/**
 * Builds new objects on every call, as a repeated sync does; nothing here is equal by identity.
 */
const saved = (...segments: Segment[]) => [
  asked("q", 1),
  reply("a", "q", { global_message_order: 2, segments, turn_outcome: "completed" }),
];
const idsOf = (view: ThreadView) => view.visibleMessages.map(({ id }) => id);
const shownOf = (view: ThreadView) => view.visibleMessages.at(-1)?.segments;

/**
 * The reply starts under the placeholder id and becomes `a` with its first segments, while only
 * the question is saved.
 */
function streaming(...segments: Segment[]): ThreadView {
  const view = new ThreadView();
  view.setCanonicalRows([asked("q", 1)]);
  view.startAssistantTurn("q");
  view.updateActiveTurnFromStream("a", "q", null, segments);
  return view;
}

// `a1` has order 3, yet stands before `q2` with order 2, because it follows the message that it
// answers. The reply to the absent `gone` is not shown, and the one without segments is not
// admitted.
test("replies stand behind their messages, and pending messages at the end", () => {
  const view = new ThreadView();
  view.appendUserMessage(userMessage("pending"));
  view.setCanonicalRows([
    asked("q1", 1),
    asked("q2", 2),
    reply("a1", "q1", { global_message_order: 3, turn_order: 1 }),
    reply("unnumbered", "q2"),
    reply("orphan", "gone"),
    reply("empty", "q2", { segments: [] }),
  ]);
  expect(idsOf(view)).toEqual(["q1", "a1", "q2", "unnumbered", "pending"]);
});

test("a pending message is replaced by its row, and lends it its text", () => {
  const view = new ThreadView();
  view.appendUserMessage(userMessage("q"));
  view.setCanonicalRows([{ ...asked("q", 1), segments: [] }]);
  expect(view.messages).toMatchObject([{ global_message_order: 1, segments: [{ content: "q" }] }]);
  expect(view.isPendingUserMessage("q")).toBe(false);
});

// The empty sync removes nothing, since numbered rows are kept. The trim to turn 2 then drops `q`,
// whose turn is 1.
test("rows that sync repeats, or that leave the window, stay the same objects", () => {
  const view = new ThreadView();
  view.setCanonicalRows(saved(text("Hello"), call("success")));
  const rows = view.canonicalRows;
  view.setCanonicalRows(saved(text("Hello"), call("success")));
  view.setCanonicalRows([]);
  expect(view.canonicalRows).toBe(rows);
  view.trimSavedToTurnOrders(new Set([2]));
  expect(view.hasMessage("q")).toBe(false);
});

// Saved "Hello" differs from live "Hello you", so the live text stays on top until the saved text
// is equal and the call has succeeded too.
test("the saved reply replaces the live one only when it holds all of it", () => {
  const view = streaming(text("Hello you"), call("success"));
  view.setCanonicalRows(saved(text("Hello"), call("running")));
  expect(idsOf(view)).toEqual(["q", "a"]);
  expect(shownOf(view)).toEqual([text("Hello you"), call("success")]);
  view.setCanonicalRows(saved(text("Hello you"), call("success")));
  expect(view.activeTurn).toBeNull();
});

// The saved row has one segment of two. Saved before the end, it is completed by
// `finishActiveTurn`; saved after, by `adoptReply`. Both must keep its order and outcome.
test.each(["before", "after"])("a long reply that is saved %s its end stays whole", (when) => {
  const view = streaming(text("old"), text("recent", 1));
  if (when === "before") view.setCanonicalRows(saved(text("recent", 1)));
  view.finishActiveTurn();
  if (when === "after") view.setCanonicalRows(saved(text("recent", 1)));
  expect(view.visibleMessages[1]).toMatchObject({
    global_message_order: 2,
    turn_outcome: "completed",
    segments: [text("old"), text("recent", 1)],
  });
});

test("an answer given here holds until the saved call moves on", () => {
  const view = new ThreadView();
  view.setCanonicalRows(saved(call("awaiting_action")));
  view.updateToolStatus("call", "error", "Rejected by user");
  view.setCanonicalRows(saved(call("awaiting_action")));
  expect(shownOf(view)).toMatchObject([{ status: "error", errorText: "Rejected by user" }]);
  view.setCanonicalRows(saved(call("success")));
  expect(shownOf(view)).toEqual([call("success")]);
  expect(view.toolStatusOverrides.size).toBe(0);
});

// Both statuses are open, so the saved one wins in either direction.
test.each([
  ["awaiting_action", "running"],
  ["running", "awaiting_action"],
] as const)("a call shown as %s follows the saved %s", (shown, synced) => {
  const view = streaming(call(shown));
  view.finishActiveTurn();
  view.setCanonicalRows(saved(call(synced)));
  expect(shownOf(view)).toEqual([call(synced)]);
});

// The row `a` already answers `q`. When the stream gives that id to a reply to `next`, the reply
// is shown under the placeholder id.
test("a new try is not mixed into the reply that failed, nor into one to another message", () => {
  const view = new ThreadView();
  view.setCanonicalRows([...saved(text("A longer try that failed")), asked("next", 3)]);
  view.updateActiveTurnFromStream("b", "q", null, [text("New")]);
  expect(idsOf(view)).toEqual(["q", "a", "b", "next"]);
  view.updateActiveTurnFromStream("a", "next", null, []);
  expect(idsOf(view)).toEqual(["q", "a", "next", "streaming"]);
});

test("removed messages stay away while sync still brings them", () => {
  const view = streaming(text("Hello"));
  view.removeByIds(["q", "a"]);
  view.setCanonicalRows(saved(text("Hello")));
  expect(idsOf(view)).toEqual([]);
});
