/*
 * Checks which rows are drawn for a given range, on a small tree whose depths make the nesting and
 * whose keys are the indexes as text. Results are written as index-end: "1-5" is row 1, with drawn
 * children up to before row 5.
 */
import { expect, test } from "vitest";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { rowsToDraw } from "./rows-to-draw.ts";

// 0 a · 1 a/b · 2 a/b/1 · 3 a/b/2 · 4 a/b/3 · 5 a/c · 6 d
const rows = [0, 1, 2, 2, 2, 1, 0].map((depth, key) => ({ depth, key: `${key}` }) as DriveFlatRow);

test.each<[string, number, number, string[], string?]>([
  ["the whole tree", 0, 99, ["0-6", "1-5", "2-3", "3-4", "4-5", "5-6", "6-7"]],
  ["the middle of a folder, with the folders around it", 3, 5, ["0-5", "1-5", "3-4", "4-5"]],
  ["what follows a folder, without it", 5, 7, ["0-6", "5-6", "6-7"]],
  ["what is dragged, wherever it lies", 4, 5, ["0-5", "1-5", "4-5", "2-3"], "2"],
  ["nothing past the end", 9, 12, []],
])("draws %s", (_, start, end, drawn, dragged) => {
  expect(rowsToDraw(rows, start, end, dragged).map((one) => `${one.index}-${one.end}`)).toEqual(
    drawn,
  );
});
