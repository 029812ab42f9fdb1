/*
 * Pins down how command lines and paths are shortened for labels, and how lines are counted.
 */
import { expect, test } from "vitest";
import { commandNamesSummary, countLines, pathLabel } from "./label-text.ts";

// `CI=1` is an assignment and no program, a repeated `git` counts once, and the fifth command
// falls to the default limit of four.
test.each([
  ["cd web && CI=1 /usr/bin/make all | tee log || ./fix.sh", "cd, make, tee, fix.sh"],
  ["git add .; git commit", "git"],
  ["a; b; c; d; e", "a, b, c, d"],
  ["A=1", ""],
])("%j runs %j", (line, names) => {
  expect(commandNamesSummary(line)).toBe(names);
});

// A stamp needs at least ten digits, so "123-" stays. The third path doesn't begin with the upload
// folder, so it keeps its full form and gains the container name.
test.each([
  [".tovane/uploads/1700000000000-photo.png", "photo.png"],
  [".tovane/threads/t1/123-photo.png", "123-photo.png"],
  ["old/.tovane/uploads/photo.png", "Notes · old/.tovane/uploads/photo.png"],
  ["", "file"],
])("the path %j reads %j", (path, label) => {
  expect(pathLabel({ path, container_id: "c" }, "file", new Map([["c", "Notes"]]))).toBe(label);
});

test("a final line feed adds no line", () => {
  expect(["", "a", "a\n", "a\nb", "a\n\n"].map(countLines)).toEqual([0, 1, 1, 2, 2]);
});
