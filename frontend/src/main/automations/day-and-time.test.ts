/*
 * Checks that a day and a time of day change independently, and that unfinished text gives null.
 */
import { expect, test } from "vitest";
import { atClock, clockText, dayText, onDay } from "./day-and-time.ts";

/**
 * Month 11 is December. The 30 seconds show that onDay keeps them, while atClock sets them to
 * zero.
 */
const evening = new Date(2026, 11, 27, 20, 15, 30).getTime();

test("a day is changed without its time, and a time without its day", () => {
  expect(onDay(evening, "2027-03-05")).toBe(new Date(2027, 2, 5, 20, 15, 30).getTime());
  expect(atClock(evening, "09:05")).toBe(new Date(2026, 11, 27, 9, 5).getTime());
  expect([onDay(evening, ""), onDay(evening, "2027-03-"), atClock(evening, "")]).toEqual([
    null,
    null,
    null,
  ]);
});

test("a field shows each digit of a year as it was typed", () => {
  for (const day of ["0002-03-05", "0020-03-05", "2027-03-05"]) {
    expect(dayText(onDay(evening, day) ?? 0)).toBe(day);
  }
  expect(clockText(evening)).toBe("20:15");
});
