import { expect, test } from "vitest";
import { newLines } from "./written-text.ts";

test("tells what is new on a screen, also when that has scrolled or was drawn anew", () => {
  const rows = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => `row ${from + index}`).join("\n");
  const cases: [earlier: string, text: string, told: string][] = [
    ["", "one", "one"],
    ["one", "one\ntwo", "two"],
    ["one\n$", "one\n$ ls\na b\n$", "$ ls\na b\n$"],
    ["one\n$", "one\n$", ""],
    ["a: 10%\nb: 5%", "a: done\nb: 50%", "a: done\nb: 50%"],
    [rows(0, 5000), rows(200, 5200), rows(5000, 5200)],
    [rows(0, 5000), rows(9000, 14_000), rows(9000, 14_000)],
  ];
  expect(cases.map(([earlier, text]) => newLines(earlier, text))).toEqual(
    cases.map(([, , told]) => told),
  );
});
