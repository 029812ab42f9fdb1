/*
 * Types keys one by one over a time, handing each resulting text and caret to the next key, and
 * compares the final text.
 */
import { expect, test } from "vitest";
import { type TypedTime, typeOverTime } from "./type-over-time.ts";

test.each([
  { from: "09:00", at: 0, keys: "1430", text: "14:30" },
  { from: "19:00", at: 0, keys: "23", text: "23:00" },
  { from: "23:59", at: 0, keys: "745", text: "07:45" },
  { from: "14:30", at: 5, keys: "08", text: "08:30" },
  { from: "20:00", at: 1, keys: "5", text: "20:00" },
  { from: "09:00", at: 2, keys: "7", text: "09:07" },
])("typing $keys over $from at $at makes it $text", ({ from, at, keys, text }) => {
  // A refused key returns null and leaves the time as it was: "5" over "20:00" at caret 1 would
  // make hour 25.
  const type = (time: TypedTime, key: string) => typeOverTime(time, key) ?? time;
  expect([...keys].reduce(type, { text: from, caret: at }).text).toBe(text);
});
