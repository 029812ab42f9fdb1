/*
 * Checks the path of an agent's change: two texts become hunks, and hunks are found again in a
 * text that has been edited since. Most expected numbers are offsets into one short sample text,
 * in which "two" stands twice, so that a search by text alone is ambiguous there. The clock stands
 * still for all tests, since the line search gives up by elapsed time and would then answer with
 * coarser hunks.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { computeEditHunks } from "./compute-edit-hunks.ts";
import { insertedRange } from "./edit-hunk.ts";
import {
  findAllOccurrences,
  findAnchorByContext,
  locateEditHunk,
  locateMadeChange,
} from "./hunk-anchor.ts";
import { mergePendingEdits } from "./merge-pending-edits.ts";
import { buildSnapshotDiff } from "./snapshot-diff.ts";
import { decodeSnapshotText } from "./snapshot-text.ts";

// On a busy machine the search for differences would run out of time.
beforeAll(() => void vi.useFakeTimers({ toFake: ["Date"] }));
// Only Date was replaced, so real timers kept running for the test that awaits.
afterAll(() => void vi.useRealTimers());

/**
 * The lines begin at 0, 4, 8, 14 and 18, and the length is 22.
 */
const text = "one\ntwo\nthree\ntwo\nfour";

// Blank context lines are skipped: "x\none\n\n" gives "one", which ends at 3, and the step over
// its line feed gives 4. "four" has no line feed behind it, so the anchor stays at 22.
test.each([
  ["after the line before", "x\none\n\n", undefined, 4],
  ["at the end of the text", "four", undefined, text.length],
  ["at the line after, when the one before is not unique", "two\n", "\nfour\n", 18],
  ["nowhere when neither is unique", "two", "two", null],
  ["nowhere without context", " \n", undefined, null],
])("anchors a change %s", (_, contextBefore, contextAfter, anchor) => {
  expect(findAnchorByContext(text, { contextBefore, contextAfter })).toBe(anchor);
});

test("finds occurrences that do not overlap", () => {
  expect(findAllOccurrences("aaaa", "aa")).toEqual([0, 2]);
  // An empty needle still moves on by one character. With a step of its own length the search
  // would never end.
  expect(findAllOccurrences("ab", "")).toEqual([0, 1, 2]);
});

test("leaves trailing newlines out of an inserted range", () => {
  expect(insertedRange(10, "a\n\n")).toMatchObject({ start: 10, insertEnd: 11 });
});

test("refuses to read what is no text", () => {
  expect(decodeSnapshotText(new TextEncoder().encode("é"))).toBe("é");
  expect(decodeSnapshotText(null)).toBe("");
  expect(() => decodeSnapshotText(new Uint8Array([0xff, 0xfe]))).toThrow();
});

// Removed and inserted text are whole lines. The context before is "2\n3\n", because the line feed
// at its end uses up one of the three steps back; the context after is cut without its last line
// feed.
test.each([
  ["a new file", "", "a\n", [{ start: 0, removeCount: 0, insertText: "a\n", contextBefore: "" }]],
  [
    "a deleted file",
    "a\n",
    "",
    [{ start: 0, removeCount: 2, insertText: "", removedText: "a\n", contextBefore: "" }],
  ],
  ["the same text", "a", "a", []],
  [
    "a whole line for a changed word",
    "1\n2\n3\nold end\n4\n5\n6\n7\n",
    "1\n2\n3\nnew end\n4\n5\n6\n7\n",
    [
      {
        start: 6,
        removeCount: 8,
        removedText: "old end\n",
        insertText: "new end\n",
        contextBefore: "2\n3\n",
        contextAfter: "4\n5\n6",
      },
    ],
  ],
])("the hunks of %s", (_, before, after, hunks) => {
  expect(computeEditHunks(before, after)).toEqual(hunks);
});

// The 30,000 lines exceed the limit of 20,000, so those pairs take the way on which everything
// between the equal ends is one change.
test("hunks turn any text into any other, also when there are too many lines to compare", () => {
  const texts = [
    "",
    "\n",
    "a",
    "a\n",
    "a\na\n",
    "ba\na",
    "\na\nb\n\n",
    "b\na\nc\na\n",
    "x\n".repeat(30_000),
  ];
  for (const before of texts) {
    for (const after of texts) {
      // Offsets count in the text before any change. Applying the last hunk first keeps those of
      // the earlier ones valid.
      const applied = computeEditHunks(before, after).reduceRight(
        (text, { start, removeCount, insertText }) =>
          text.slice(0, start) + insertText + text.slice(start + removeCount),
        before,
      );
      expect(applied).toBe(after);
    }
  }
});

// Each letter becomes a line. The second hunk's context starts after "b", which the first has
// shown already; the third's takes in g to k, of which g and h are only counted.
test("shows no line twice between near changes, and says how many lie between far ones", async () => {
  const snapshot = (letters: string) => new TextEncoder().encode(letters.replace(/./g, "$&\n"));
  const { diffLines, lineStats } = await buildSnapshotDiff(
    snapshot("abcdefghijkl"),
    snapshot("AbCdefghijkL"),
  );
  const signs = { added: "+", removed: "-", context: "", collapsed: "…" };
  const shown = diffLines?.map(
    ({ type, text, hiddenCount = "" }) => signs[type] + text + hiddenCount,
  );
  expect(shown?.join(" ")).toBe("-a +A b -c +C d e f …2 i j k -l +L");
  expect(lineStats).toEqual({ added: 3, removed: 3 });
});

// For "two" the seven characters before offset 14 hold "three" and those before 4 do not, so 14
// wins. Text that is gone still gives a range of its own length, 4 to 8, but with renderInserted
// false.
test.each([
  ["by its text", { insertText: "three\n" }, { start: 8, insertEnd: 13, renderInserted: true }],
  [
    "by its context, among equal texts",
    { insertText: "two\n", contextBefore: "three\n" },
    { start: 14, insertEnd: 17, renderInserted: true },
  ],
  ["nowhere among equal texts without context", { insertText: "two\n" }, null],
  [
    "where its text has been",
    { insertText: "gone\n", contextBefore: "one\n" },
    { start: 4, insertEnd: 8, renderInserted: false },
  ],
  [
    "that only removes",
    { contextAfter: "four" },
    { start: 18, insertEnd: 18, renderInserted: false },
  ],
])("locates a change %s", (_, hunk, place) => {
  const empty = { start: 0, removeCount: 0, insertText: "", contextBefore: "" };
  expect(locateEditHunk(text, { ...empty, ...hunk })).toEqual(place);
});

// Markup is stripped before comparing, so "- **New** | words" already counts as "New words" and
// nothing is added.
test.each([
  ["behind the lines that it followed", "one\ntwo", "one\nNew words\ntwo"],
  ["at the end, when those are gone", "two", "two\n\nNew words"],
  ["nowhere, however it is marked up", "- **New** | words", "- **New** | words"],
])("shows what the agent has added and a text lacks: %s", (_, before, after) => {
  const hunk = { start: 0, removeCount: 0, insertText: "New words", contextBefore: "one\n" };
  const edit = { fileEditId: "a", threadId: "t", hunks: [hunk] };
  expect(mergePendingEdits(before, [edit])).toBe(after);
});

// In the second text "one" occurs twice, so only the exact match at the end can place it: 9 plus
// the 4 characters of context is 13. In the third, "two" still stands at the anchor, so the
// removal has not happened there.
test.each([
  ["has", "one\nthree", 4],
  ["has at its end", "zero one\none\n", 13],
  ["lacks", "one\ntwo\nthree", undefined],
])("a removal is placed in a text that %s it", (_, text, start) => {
  const removedText = "two\n";
  const hunk = { start: 4, removeCount: 4, removedText, insertText: "", contextBefore: "one\n" };
  expect(locateMadeChange(text, hunk)?.start).toBe(start);
});
