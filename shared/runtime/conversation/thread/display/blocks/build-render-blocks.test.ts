/*
 * Checks how the segments of a reply become rows on screen, and how their headers are worded.
 * rowsOf builds a turn, takes the reply from it and runs buildRenderBlocks with fixed options, so
 * that a case states only what differs. The later tables test runContainerLabel and the turn
 * durations on their own.
 */
import { expect, test } from "vitest";
import type { ThreadMessage } from "../../records/messages.ts";
import type { Segment } from "../../records/segments.ts";
import { call, read, said, thought, turnOf } from "../testing.ts";
import { buildRenderBlocks } from "./build-render-blocks.ts";
import { turnDurationMs, workedLabel } from "./durations.ts";
import { rowGapPx } from "./render-block.ts";
import { runContainerLabel } from "./run-summary.ts";

interface Given extends Partial<ThreadMessage> {
  streams?: boolean;
  isHeld?: boolean;
  allOpen?: boolean;
}

function rowsOf(segments: Segment[], { streams = false, isHeld, allOpen, ...more }: Given = {}) {
  return buildRenderBlocks(turnOf(1, segments, more)[1], {
    isStreamingTail: streams,
    isHeldOpen: isHeld,
    hasUnloadedAbove: false,
    // Without allOpen the default that is passed in decides, so those cases show which containers
    // open by themselves.
    isExpanded: (_key, byDefault) => allOpen ?? byDefault,
    durationMs: 5000,
  });
}

const [a, b, done] = [read("a.md"), read("b.md"), said("Done.")];
const desktop = call("desktop", { action: "live_session_create" });

// "turn+" is an open header, "2" the segment with that index, "(2)" the same inside a container.
test.each<[string, Segment[], Given, string]>([
  ["no segment", [], {}, "assistant-empty"],
  ["one step", [thought(), done], {}, "0 1"],
  ["two steps and an answer", [a, b, done], {}, "turn- 2"],
  [
    "texts between the steps",
    [a, done, b, done],
    { allOpen: true },
    "turn+ run+ (0) (1) run+ (2) 3",
  ],
  ["a text that streams", [a, b, done], { streams: true }, "turn+ run- (2)"],
  ["a text that has just been read as it streamed", [a, b, done], { isHeld: true }, "turn+ run- 2"],
  ["one step before it", [a, done], { isHeld: true }, "turn+ run- 1"],
  ["no answer", [a, b], {}, "turn+ run-"],
  [
    "a failed turn",
    [read("a", { status: "error" }), b, done],
    { turn_outcome: "errored" },
    "turn+ run+ (0) (1) 2",
  ],
  [
    "a question",
    [a, read("b", { status: "awaiting_action" })],
    { streams: true },
    "turn+ run+ (0) (1)",
  ],
  ["cards for the user", [call("notify"), a, desktop, b, done], {}, "turn- 2 0 4"],
])("folds a reply with %s", (_name, segments, given, expected) => {
  // A closed container keeps its header but not its rows: in "turn- 2" both steps are gone and the
  // answer remains. In the last case the desktop and notify calls still show, as 2 and 0 ahead of
  // the answer 4, though the turn is closed.
  const sketch = rowsOf(segments, given).map(({ header, kind, segmentIndex, spacingRole }) => {
    if (header) return `${header.containerType}${header.expanded ? "+" : "-"}`;
    if (segmentIndex < 0) return kind;
    return spacingRole === "leaf" ? `(${segmentIndex})` : segmentIndex;
  });
  expect(sketch.join(" ")).toBe(expected);
});

test("opens only the newest run of a streaming turn, and marks it as at work", () => {
  const [, reply] = turnOf(1, [a, done, read("b.md", { status: "running" })]);
  // The row skipped in this pattern is the text between the two runs, which has no header.
  const [turn, older, , newest] = buildRenderBlocks(reply, {
    isStreamingTail: true,
    hasUnloadedAbove: true,
    // Only the turn is forced open. The runs follow their defaults, which is what the test is
    // after.
    isExpanded: (key, byDefault) => key === "a1:turn" || byDefault,
    durationMs: 59_500,
  }).map(({ header }) => header);
  const atWork = { expanded: true, active: true, shimmer: true, openBottom: true };
  // 59,500 ms is rounded to 60 seconds and so reads as 1m 0s. What is unloaded above opens the top
  // of the turn, not that of the older run.
  expect(turn).toMatchObject({ ...atWork, openTop: true, streamingLabel: "Working for 1m 0s" });
  expect(older).toMatchObject({ expanded: false, active: false, shimmer: false, openTop: false });
  expect(newest).toMatchObject({ ...atWork, key: "a1:run:a1:tool:call-2", label: "Reading b.md" });
});

test("marks the ends of the activity, and keeps steps closer together than other rows", () => {
  const rows = rowsOf([a, b, done], { allOpen: true });
  expect(rows.findIndex((row) => row.isActivityStart)).toBe(0);
  expect(rows.findIndex((row) => row.isActivityEnd)).toBe(3);
  // The rows are the turn, the run, two steps and the answer. Only the gap between the two steps
  // is 6; the last row has no next one and still gets 16.
  expect(rows.map((row, index) => rowGapPx(row, rows[index + 1]))).toEqual([16, 16, 6, 16, 16]);
});

const run = (command: string) => call("terminal", { action: "run", command });
/**
 * The hunk takes out one line and puts in one, hence the +1 −1 for each write that succeeds.
 */
const write = (more = {}) =>
  call(
    "fs",
    { write: { path: "src/x.ts" } },
    {
      fileEdit: {
        id: "e",
        editType: "edit",
        hunks: [{ removedText: "old\n", insertText: "new\n" }],
      },
      ...more,
    },
  );
const grep = call("fs", { action: "grep", pattern: "a rather long pattern" });

// Neighbours of the same sort are merged, so wait, wait, read, wait gives three parts. Of five
// parts the first two are named and the rest become "and 3 more". A failed write stands apart and
// adds nothing to the +2 −2. Calls that failed or still wait for the user read "write" or "run"
// instead of "wrote" or "ran".
test.each<[Segment[], string]>([
  [[a, b, run("ls -la")], "Read 2 files, ran ls"],
  [
    [thought(), thought(), run("a"), run("b"), call("my_tool")],
    "Thought, ran 2 commands, used my tool",
  ],
  [[write()], "Wrote x.ts +1 −1"],
  [[write(), write(), write({ status: "error" })], "Wrote 2 files +2 −2, write x.ts (failed)"],
  [[a, { ...run("rm b"), status: "awaiting_action" }], "Read a.md, run rm"],
  [
    [write({ status: "error", errorText: "Rejected by user" }), a],
    "Write x.ts (refused), read a.md",
  ],
  [[{ ...run("make"), status: "error", errorText: "Cancelled" }], "Run make (stopped)"],
  [[call("automation", { action: "run" })], "Ran automation"],
  [[call("wait"), call("wait"), a, call("wait")], "Waited, read a.md, waited"],
  [[grep, a, grep, b, grep], "Searched a rather long pattern, read a.md, and 3 more"],
  [[read("x".repeat(80))], `Read ${"x".repeat(80)}`],
])("sums up a run (%#)", (segments, expected) => {
  expect(runContainerLabel(segments)).toBe(expected);
});

// createdAt may be in seconds: 1,700,000,000 against a finishedAt in milliseconds gives 61
// seconds, and durationMs is then ignored. While streaming, the clock counts instead: 9000 - 1000
// is 8 seconds. With neither an end nor a duration, the label names no time.
test.each([
  [{ createdAt: 1_700_000_000, finishedAt: 1_700_000_061_000, durationMs: 1 }, "Worked for 1m 1s"],
  [{ createdAt: 1000, durationMs: 500 }, "Worked for 1s"],
  [{ createdAt: 1000, durationMs: 500, streaming: true }, "Worked for 8s"],
  [{ createdAt: 20_000 }, "Worked"],
])("tells how long a turn took (%#)", (times, expected) => {
  const ms = turnDurationMs({ streaming: false, now: () => 9000, ...times });
  expect(workedLabel(ms)).toBe(expected);
});
