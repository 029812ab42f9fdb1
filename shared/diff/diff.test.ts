import { expect, test } from "vitest";
import { insertedRange } from "./edit-hunk.ts";
import { findAllOccurrences, findAnchorByContext } from "./hunk-anchor.ts";
import { decodeSnapshotText } from "./snapshot-text.ts";

const text = "one\ntwo\nthree\ntwo\nfour";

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
