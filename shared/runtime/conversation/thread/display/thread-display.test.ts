import { autorun, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../../testing.ts";
import type { Segment } from "../records/segments.ts";
import { Thread } from "../thread.ts";
import { call, numbered, read, said, turnOf } from "./testing.ts";
import { ThreadDisplay } from "./thread-display.ts";

const work = [read("a.md"), read("b.md"), said("Done.")];

/** Three finished turns, and a fourth whose reply the test streams. Nothing is watched or sent. */
function openThread() {
  const thread = new Thread(() => "thread", testRuntime());
  const { display, stream, view } = thread;
  const turns = [1, 2, 3, 4].flatMap((turn) => turnOf(turn, work));
  view.setCanonicalRows(turns.slice(0, -1));
  runInAction(() => {
    thread.streamIntent = "running";
    stream.session.connection = "streaming";
    stream.state.beginStreaming("q4", null);
    stream.state.setAssistantMessageId("a4");
    view.startAssistantTurn("q4", "a4");
  });
  const show = (...segments: Segment[]) =>
    view.updateActiveTurnFromStream("a4", "q4", null, segments);
  const rows = observe(() => display.blocks.visibleRenderBlocks);
  return { thread, display, show, rows };
}

/** Counts how often a view that reads this would be drawn. */
function observe<Value>(readValue: () => Value) {
  const seen = { value: undefined as Value, runs: 0 };
  onTestFinished(
    autorun(() => {
      seen.value = readValue();
      seen.runs++;
    }),
  );
  return seen;
}

test("a streamed word touches nothing but its own segment", () => {
  const { thread, display, show, rows } = openThread();
  const [first, growing] = numbered([read("a.md"), said("One")]) as [Segment, Segment];
  show(first, growing);
  const resting = [
    rows,
    observe(() => display.segmentViewFor("a4", 0)),
    observe(() => display.rowViewFor("a4")?.isFadedOut),
    observe(() => display.rowViewFor("q4")?.showStop),
    observe(() => display.messageViewFor("a2")),
  ];
  const streaming = observe(() => display.segmentViewFor("a4", 1));
  const runs = resting.map((seen) => seen.runs);
  const readsOfOldReply = vi.fn(() => "completed");
  Object.defineProperty(thread.view.messages[1], "turn_outcome", { get: readsOfOldReply });
  Object.defineProperty(thread.view.messages[1], "finished_at", { get: readsOfOldReply });

  show({ ...growing, content: "One two" } as Segment);
  expect(streaming.value).toMatchObject({ isStreaming: true, segment: { content: "One two" } });
  expect(resting.map((seen) => seen.runs)).toEqual(runs);
  expect(readsOfOldReply).not.toHaveBeenCalled();
});

test("rows stay the same objects as the reply grows, ends, and a container opens", () => {
  const { thread, display, show, rows } = openThread();
  const changedKeys = (change: () => void) => {
    const before = new Set(rows.value);
    runInAction(change);
    return rows.value.filter((row) => !before.has(row)).map(({ key }) => key);
  };
  expect(rows.value.at(-1)).toMatchObject({ kind: "assistant-empty", isListEnd: true });
  expect(display.turnStatus.emptyAssistantStatus).toBe("thinking");

  const openWork = ["a4:turn", "a4:run:a4:tool:call-0", "a4:order:2:text"];
  expect(changedKeys(() => show(...numbered(work)))).toEqual(openWork);
  const turn = () => rows.value.find(({ key }) => key === "a4:turn")?.header;
  expect(turn()).toMatchObject({ streaming: true, expanded: true });
  expect(changedKeys(() => display.expandActivity("a2"))).toEqual([
    "a2:turn",
    "a2:run:a2:tool:call-0",
  ]);
  expect(display.scroll.followUnpinned).toBe(true);

  const end = () => {
    thread.streamIntent = "stopped";
    thread.stream.state.markEnded("completed", null);
    thread.view.setCanonicalRows(turnOf(4, work));
  };
  expect(changedKeys(end)).toEqual(["a4:turn", "a4:order:2:text"]);
  expect(rows.value.filter(({ isListEnd }) => isListEnd)).toEqual([rows.value.at(-1)]);
  expect(display.rowViewFor("a4")).toMatchObject({ showFooter: true, blockingReason: null });
});

test("a message sent meanwhile stands after the live reply", () => {
  const { thread, display, show, rows } = openThread();
  show(said("So far"));
  thread.view.appendUserMessage({ id: "q5", role: "user", created_at: Date.now(), segments: [] });
  expect(rows.value.slice(-3).map(({ messageId }) => messageId)).toEqual(["q4", "a4", "q5"]);
  expect(display.rowViewFor("q5")).toMatchObject({ index: 8, isUnseen: true });
  expect(display.turnStatus.streamingMessageId).toBe("a4");
});

test("finds the row of a segment inside two closed containers", () => {
  const { display, rows } = openThread();
  const index = display.blocks.renderBlockIndexForSegment("a2", null, 1);
  expect(rows.value[index]?.key).toBe("a2:tool:call-1");
  expect(rows.value[display.blocks.renderBlockIndexForSegment("a2", "gone")]?.key).toBe("a2:turn");
});

test("an open list of steps stays open as earlier ones are loaded", () => {
  const { thread, display, rows } = openThread();
  const steps = numbered(Array.from({ length: 6 }, (_, step) => read(`${step}.md`)));
  const runs = () => rows.value.filter((row) => row.messageId === "a9" && row.header);
  const load = (count: number) =>
    thread.view.setCanonicalRows(turnOf(9, [], { segments: steps.slice(-count) }));
  load(2);
  const [, run] = runs();
  display.blocks.toggleActivityContainer(run?.key ?? "", false);
  for (const count of [4, 6]) {
    load(count);
    expect(runs().map(({ key, header }) => [key, header?.expanded])).toEqual([
      ["a9:turn", true],
      [run?.key, true],
    ]);
  }
});

test("tells why a reply stands still", () => {
  const { thread, display, show } = openThread();
  const label = observe(() => display.rowViewFor("a4")?.blockingStatusLabel);
  show(...numbered([call("fs")]));
  expect(label.value).toBe("Working");
  runInAction(() => {
    thread.stream.session.connection = "reconnecting";
  });
  expect(label.value).toBe("Reconnecting");
  runInAction(() => {
    thread.streamIntent = "stopped";
    thread.stream.state.markEnded("stopped", null);
  });
  expect(label.value).toBe("Interrupted");
});

test("without a thread it shows snapshots, and keeps what the user has opened", () => {
  const display = new ThreadDisplay();
  const tree = {
    isStreamingTail: true,
    streamingAssistantMessageId: "a2",
    durationMs: null,
    expandedKeys: ["a2:turn"],
    expansion: { "a1:turn": false },
    hasMoreAbove: false,
    emptyAssistantStatus: null,
  };
  const messages = [...turnOf(1, work), ...turnOf(2, work)];
  expect(display.contentLoad.bodyView).toBe("loading");
  display.expandActivity("a1");
  display.loadSnapshot({ messages, tree, badges: {}, bodies: {} });
  const turns = display.blocks.visibleRenderBlocks.filter((row) => row.isActivityStart);
  expect(turns.map(({ header }) => header)).toMatchObject([
    { expanded: true, streaming: false },
    { expanded: true, streaming: true },
  ]);
  expect(display.segmentViewFor("a2", 2)?.isStreaming).toBe(true);
  expect(display.segmentViewFor("a2", 3)).toBeNull();
  expect(display.rowViewFor("gone")).toBeNull();
});
