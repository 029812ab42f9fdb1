/*
 * Checks the arithmetic of the model list on 300 made-up models: the order and offsets of rows and
 * sections, the search, which rows are drawn at a scroll position, and the effort that goes along
 * with a choice. The tests share one set of rows, which they only read.
 */
import { expect, test } from "vitest";
import { drawnRows, layOutModelList } from "./model-list-layout.ts";
import { buildModelMenuRows, choiceForRow, type ModelRow } from "./model-rows.ts";

const rows = buildModelMenuRows(
  Array.from({ length: 300 }, (_, n) => ({
    id: `maker/m${n}`,
    name: `Model ${n}`,
    provider: "maker",
    subtitle: "",
    description: n === 7 ? "Writes Poems" : undefined,
    recommended: n === 5 || n === 9,
    effortOptions: n === 0 ? ["low", "high"] : [],
  })),
  { effortFor: () => "high", costTierFor: () => "max" },
);

/**
 * Cuts off "maker/", which is six characters long.
 */
const idsOf = (placed: { row: ModelRow }[]) => placed.map(({ row }) => row.modelId.slice(6));

test("recommended models come first; a search has no sections and looks at every text", () => {
  const all = layOutModelList(rows, " ");
  expect(idsOf(all.rows.slice(0, 3))).toEqual(["m5", "m9", "m0"]);
  // A title takes 34 + 4 = 38, so the rows start at 38 and 78. The first section ends at 118, and
  // the next title puts m0 at 156.
  expect(all.rows.slice(0, 3).map(({ top }) => top)).toEqual([38, 78, 156]);
  expect(all.sections).toMatchObject([{ top: 0, height: 118 }, { top: 118 }]);
  expect(layOutModelList(rows, " poems").sections).toEqual([]);
  expect(idsOf(layOutModelList(rows, " poems").rows)).toEqual(["m7"]);
  expect(idsOf(layOutModelList(rows, "R/M299").rows)).toEqual(["m299"]);
});

test("of 300 models those in view are drawn, and at most 16 more", () => {
  const layout = layOutModelList(rows, "");
  for (let scrollTop = 0; scrollTop <= layout.height - 320; scrollTop += 37) {
    const inView = layout.rows.filter(({ top }) => top + 40 > scrollTop && top < scrollTop + 320);
    const drawn = drawnRows(layout, scrollTop);
    expect(inView.every((row) => drawn.includes(row))).toBe(true);
    expect(drawn.length).toBeLessThanOrEqual(inView.length + 16);
  }
  // One match is 40 high, so the stale position 5000 is brought back to 0 and the match is still
  // drawn.
  expect(idsOf(drawnRows(layOutModelList(rows, "poems"), 5_000))).toEqual(["m7"]);
});

test("a model takes the current effort along only where it offers that", () => {
  const [withEfforts, without] = rows as [ModelRow, ModelRow];
  expect(choiceForRow(withEfforts, "low", "max")).toEqual({ effort: "low" });
  // "medium" is not among low and high, so the model's own "high" is taken.
  expect(choiceForRow(withEfforts, "medium")).toEqual({ effort: "high" });
  expect(choiceForRow(without, "low")).toEqual({});
});
