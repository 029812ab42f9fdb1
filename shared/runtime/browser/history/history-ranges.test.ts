import { expect, test } from "vitest";
import { HISTORY_CLEAR_RANGES, historyClearRange } from "./history-ranges.ts";

test("whole days are cleared from their midnight on, the last hour across it", () => {
  const now = new Date(2026, 4, 12, 0, 10).getTime();
  const starts = HISTORY_CLEAR_RANGES.map(({ key }) => historyClearRange(key, now).from);
  expect(starts.map((start) => start && new Date(start))).toEqual([
    new Date(2026, 4, 11, 23, 10),
    new Date(2026, 4, 12),
    new Date(2026, 4, 6),
    undefined,
  ]);
});
