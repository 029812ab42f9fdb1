/*
 * Checks which row objects survive from one query result to the next.
 */
import { expect, test } from "vitest";
import { keepSameRows } from "./query.ts";

test("only a row that has changed comes as a new object", () => {
  const before = [
    { id: "a", thread: "t", status: "pending" },
    { id: "b", thread: "t", status: "pending" },
  ];
  const now = [{ ...before[0] }, { ...before[1], status: "accepted" }, { id: "c", thread: "u" }];
  // The clone makes every row a new object, so an identical one can only come from `before`.
  const kept = keepSameRows(before, structuredClone(now));
  expect(kept).toEqual(now);
  expect(kept.map((row, index) => row === before[index])).toEqual([true, false, false]);
});
