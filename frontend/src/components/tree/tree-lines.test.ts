/*
 * Checks the guide lines of tree rows by turning the segments of each level into one character, so
 * that a whole row compares as a short string.
 */
import { expect, test } from "vitest";
import { treeLineSegments } from "./tree-lines.tsx";

/** One sign a level: a corner that ends (└) or goes on (├), a line that passes (│), or room. */
function draw(lineLevels: boolean[], variant?: "lines" | "indent"): string {
  return treeLineSegments({ lineLevels, variant })
    .map(({ hidden, showCorner, stopVertical }) => {
      // Has to come first: a hidden ancestor has no corner either and would otherwise be drawn as
      // a passing line.
      if (hidden) return " ";
      if (showCorner) return stopVertical ? "└" : "├";
      return "│";
    })
    .join("");
}

test("connects nested rows to their parents", () => {
  // In `[true, false]` the ancestor is the last of its siblings and leaves room, while the row
  // itself goes on: " ├".
  expect([
    draw([]),
    draw([false]),
    draw([false, false]),
    draw([false, true]),
    draw([true]),
    draw([true, false]),
    draw([true, true]),
  ]).toEqual(["", "├", "│├", "│└", "└", " ├", " └"]);
  expect(draw([false, false, true], "indent")).toBe("   ");
});

test("ends the line of the row itself where it is told to", () => {
  const segments = treeLineSegments({
    lineLevels: [false, true],
    currentHasBefore: true,
    currentHasAfter: false,
  });
  expect(segments.map(({ before, after }) => [before, after])).toEqual([
    [undefined, undefined],
    [true, false],
  ]);
});
