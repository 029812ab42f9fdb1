import { expect, test } from "vitest";
import { argumentsOf, testShell } from "../testing.ts";
import { computeRowLayout, DragPreview } from "./drag-preview.ts";

test("the row has a box for each chip, with its first one below the pointer", () => {
  const sizes = [120, 140, 120].map((width) => ({ width, height: 30 }));
  const row = computeRowLayout(sizes, 0, 0);
  expect(row.boxes.map(({ x }) => x)).toEqual([40, 166, 312]);
  expect(row).toMatchObject({ rowWidth: 392, windowWidth: 472, windowHeight: 110, anchorX: 100 });

  const uneven = computeRowLayout([{ width: 155.5, height: 28 }, { height: 31 }], 90, 20);
  expect(uneven.boxes).toEqual([
    { x: 40, y: 41.5, width: 156, height: 28 },
    { x: 202, y: 40, width: 110, height: 31 },
  ]);
  expect(computeRowLayout([], 90, 20).boxes).toMatchObject([{ width: 110, height: 28 }]);
});

test("the row is lifted a little, and lies down again before it goes", () => {
  const { host, shell } = testShell();
  const preview = new DragPreview(shell, computeRowLayout([{ width: 156, height: 28 }], 0, 0));
  preview.setScreenCenter({ x: 500, y: 300 });
  preview.setExpanded(true);
  preview.animateBackAndClose();
  expect(argumentsOf(host, "setPosition")).toEqual([
    [382, 246],
    [382, 244],
    [382, 246],
  ]);
  expect(argumentsOf(host, "close")).toEqual([]);
  host.clock.advance(160);
  preview.close();
  preview.setScreenCenter({ x: 0, y: 0 });
  expect([argumentsOf(host, "close"), argumentsOf(host, "setPosition")]).toMatchObject([
    [[]],
    { length: 3 },
  ]);
});
