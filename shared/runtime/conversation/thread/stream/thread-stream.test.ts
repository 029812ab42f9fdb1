/*
 * Drives a `ThreadStream` with wire events and checks what the view shows, what the local mirror
 * is given and which requests go out. `startTurn` opens a turn for the message "question" and
 * returns helpers that decode an event and apply it. Timers are fake and a frame is a 16 ms
 * timeout, so nothing is drawn or written until a test moves the clock with `frames`.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testAuth, testRuntime } from "../../../testing.ts";
import { StreamMirror } from "../mirror/stream-mirror.ts";
import { decodeStreamEvent, Gates } from "../protocol/decode-event.ts";
import { BareThread, userMessage } from "./testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The async variant also lets promises settle between the timers, which the mocked writes need.
 */
const frames = (count: number) => vi.advanceTimersByTimeAsync(count * 16);

function startTurn({ isHidden = false } = {}) {
  const fetch = vi.fn(async (_url: unknown) => new Response());
  const update = vi.fn();
  const runtime = testRuntime({ db: { update } }, { auth: testAuth("token"), fetch });
  // With `isHidden` the callback is dropped, so no frame ever comes, as in a page that is not
  // drawn.
  runtime.scheduleFrame = (callback) => void (isHidden || setTimeout(callback, 16));
  const writes = vi.spyOn(StreamMirror.prototype, "writeMirror").mockResolvedValue(true);
  const thread = new BareThread(runtime);
  const { stream, view } = thread;
  view.appendUserMessage(userMessage("question"));
  void stream.start("question");

  const receive = (event: string, order: number, data: object = {}) => {
    const wire = { event, data: { messageId: "reply", order, ...data } };
    // The gates are new for each event but share the session's cursor, which is what carries over
    // from one event to the next.
    const decoded = decodeStreamEvent(wire as never, new Gates(stream.session.cursor));
    if (decoded) stream.applyEvent(decoded);
  };
  const say = (order: number, deltaIndex: number, content: string, more?: object) =>
    receive("text", order, { deltaIndex, content, ...more });
  const call = (order: number) => receive("tool_call", order, { id: `c${order}`, name: "fs" });
  const finishCall = (order: number) =>
    receive("tool_result", order, { toolUseId: `c${order}`, status: "success" });
  // Makes "reply" the live message, with its first segment announced at order 0, before any test
  // sends content.
  receive("segment_start", 0, { segmentId: "s0", type: "text", spaceId: "space" });
  return { thread, stream, view, receive, say, call, finishCall, writes, fetch, update };
}

test("many events draw once a frame, and leave the settled messages alone", async () => {
  const { thread, view, say } = startTurn();
  const runs = { visible: 0, settled: 0 };
  autorun(() => view.visibleMessages && runs.visible++);
  autorun(() => view.messages && runs.settled++);
  for (let index = 0; index < 100; index++) say(0, index, "a");
  vi.advanceTimersByTime(16);
  // An autorun runs once when it is made. The hundred events add a single run for the visible
  // messages and none for the settled ones.
  expect(runs).toEqual({ visible: 2, settled: 1 });
  // The first frame shows 0.12 of the 100 hidden characters, which is 12. Being 100 behind is
  // under the limit of 200, so the text does not jump.
  expect(thread.text).toHaveLength(12);
  await frames(40);
  expect(thread.text).toHaveLength(100);
  expect(runs.settled).toBe(1);
});

test("what is sent again draws now and then, and whole at its end", async () => {
  const { thread, stream, view, call } = startTurn();
  let runs = 0;
  autorun(() => view.visibleMessages && runs++);
  stream.applyEvent({ type: "replay_state", active: true });
  for (let order = 1; order <= 60; order++) {
    call(order);
    await frames(1);
  }
  // Sixty calls over sixty frames may cause six to nine runs, the autorun's own first run
  // included.
  expect(runs).toBeGreaterThan(5);
  expect(runs).toBeLessThan(10);
  stream.applyEvent({ type: "replay_state", active: false });
  await frames(1);
  expect(thread.calls).toHaveLength(60);
});

test.each([
  ["completed", false, 60],
  ["errored", false, 0],
  ["completed", true, 16],
] as const)(
  "a turn that ends %s (hidden: %s) is whole after %i frames",
  async (reason, isHidden, count) => {
    const { thread, stream, view, say } = startTurn({ isHidden });
    say(0, 0, "a".repeat(150));
    stream.end(reason);
    // Only the errored turn is committed at once. A completed one stays active until its text has
    // been revealed.
    expect(view.activeTurn === null).toBe(count === 0);
    // In the hidden case no frame runs during these 16 steps of 16 ms, so the commit must come
    // about without the reveal.
    await frames(count);
    expect(view.activeTurn).toBeNull();
    expect(thread.text).toHaveLength(150);

    // Publishing again after the commit must not bring the turn back into view.
    stream.publishActiveTurnToView();
    expect(view.activeTurn).toBeNull();
  },
);

test("a long reply keeps a short tail and a small cursor, and each segment is copied once", async () => {
  const { thread, stream, say, call, finishCall, writes } = startTurn();
  say(0, 0, "a".repeat(150));
  for (let order = 1; order <= 1000; order++) {
    call(order);
    finishCall(order);
    // Lets time pass in ten portions of 320 ms, so that writes can happen along the way and be
    // counted.
    if (order % 100 === 0) await frames(20);
  }
  expect(writes.mock.calls.length).toBeLessThanOrEqual(7);
  await frames(32);

  expect(stream.state.liveSegments).toHaveLength(80);
  expect([thread.text.length, thread.calls.length]).toEqual([150, 1000]);
  // One text and a thousand calls: a segment written twice would raise the sum, a lost one would
  // lower it.
  expect(writes.mock.calls.flatMap(([, segments]) => segments)).toHaveLength(1001);
  // Twice the 80 segments that stay live, as each call here brings two events.
  expect(writes.mock.lastCall?.[2]?.nonDeltaSeen).toHaveLength(160);
});

test("a call that still runs holds the tail, and gets its result", async () => {
  const { thread, call, finishCall } = startTurn();
  // More than the 80 that stay live in the test above. All of them still run, so none may leave
  // before its result.
  for (let order = 0; order < 100; order++) call(order);
  await frames(1);
  for (let order = 0; order < 100; order++) finishCall(order);
  await frames(1);
  expect(thread.calls.filter(({ status }) => status === "success")).toHaveLength(100);
});

test("what a failed write had is written with the next cursor", async () => {
  const { say, writes } = startTurn();
  // Only the first write fails; the later ones fall back to the mocked success.
  writes.mockRejectedValueOnce(new Error("The storage is full"));
  say(0, 0, "one");
  await frames(1);
  say(1, 0, "two");
  await frames(32);
  expect(writes.mock.lastCall?.[1]).toMatchObject([{ content: "one" }, { content: "two" }]);
});

test("text that came whole is not doubled by its pieces, nor saved with their cursor", async () => {
  const { thread, stream, say, writes } = startTurn();
  say(0, 0, "1 ");
  const segments = [{ type: "text" as const, content: "1 2 3", order: 0 }];
  // The saved text has five characters and the live one two, so the saved one takes its place.
  stream.healTextSegmentsFromSaved({ id: "reply", role: "assistant", created_at: 0, segments });
  say(0, 1, "2 ");
  await frames(1);
  // The pieces so far make "1 2 ", four characters, and are still behind the five that are shown.
  // A cursor saved now would not fit the text.
  expect(writes.mock.lastCall?.[2]?.isResumable).toBe(false);
  say(0, 2, "3 4 ");
  await frames(40);
  expect(thread.text).toBe("1 2 3 4 ");
  expect(writes.mock.lastCall?.[2]?.isResumable).toBe(true);
});

test("Stop closes confirmed calls, drops the others, and takes nothing more", async () => {
  const { thread, stream, receive, say, call, update } = startTurn();
  call(0);
  // Announced but not followed by a `tool_call`, so it has to vanish when the turn stops.
  receive("tool_call_start", 1, { id: "unconfirmed", name: "fs" });
  await frames(1);
  await stream.cancel();
  say(2, 0, "late");
  await frames(40);
  expect(thread.replies[0]?.segments).toMatchObject([{ id: "c0", errorText: "Cancelled" }]);
  expect(update.mock.calls[0]?.[1]).toEqual({ desired_stream: "stopped" });
});

test.each([
  ["stops a turn whose model is away", "waiting", ["/chat/stop"]],
  // A stop would also end what goes on beside the question.
  ["takes the place of an answer by itself", "awaiting_action", []],
] as const)(
  "a new message %s, keeps its words, and drops what still comes",
  async (_name, status, requests) => {
    const { thread, stream, view, say, fetch, update } = startTurn();
    say(0, 0, "old");
    stream.end("completed");
    thread.serverStatus = status;
    view.appendUserMessage(userMessage("next", { created_at: 1 }));
    await stream.start("next");
    expect(fetch.mock.calls.map(([url]) => new URL(String(url)).pathname)).toEqual(requests);
    expect(update).not.toHaveBeenCalled();

    // This piece names the reply to "question", which is older than "next", so it is dropped.
    // "second" is unknown to the view and becomes the reply of the new turn.
    say(0, 1, " late");
    say(0, 0, "new", { messageId: "second" });
    await frames(40);
    expect(view.visibleMessages.map(({ id }) => id)).toEqual([
      "question",
      "reply",
      "next",
      "second",
    ]);
    expect(thread.text).toBe("oldnew");
  },
);

test("another message in the same turn replaces the first with its first content", async () => {
  const { thread, receive, say } = startTurn();
  say(0, 0, "a first try");
  await frames(40);
  // Announces another message at order 0. The old text has to stay until the content below
  // arrives, so the reply does not go blank in between.
  receive("segment_start", 0, { messageId: "again", segmentId: "s1", type: "text" });
  await frames(1);
  expect(thread.text).toBe("a first try");
  say(0, 0, "better", { messageId: "again" });
  await frames(40);
  expect(thread.text).toBe("better");
});
