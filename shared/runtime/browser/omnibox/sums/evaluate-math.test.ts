import { expect, test } from "vitest";
import { evaluateMath } from "./evaluate-math.ts";

test.each([
  ["2+2", "4"],
  ["= 2+2 =", "4"],
  ["1/3", "0.333333333333"],
  ["1234.56+250.50", "1485.06"],
  ["0.1+0.2", "0.3"],
  ["2^60", "1152921504606846976"],
  ["10 km to miles", "6.2137 miles"],
  ["26.2 miles to feet", "138336 feet"],
  ["-26.2 miles to feet", "-138336 feet"],
  ["12 in", null],
  ["7", null],
  ["covid-19", null],
  ["sqrt", null],
  ["==", null],
])("%s is %s", (typed, result) => expect(evaluateMath(typed)).toBe(result));

test("no sum changes what the next ones can do", () => {
  for (const attempt of [
    "import({ sqrt: 1 }, { override: true }) + 1",
    'createUnit("km", "2 m")',
    'evaluate("1+1")',
    'parse("1+1")',
    "x = 5",
  ]) {
    evaluateMath(attempt);
  }
  expect([evaluateMath("sqrt(16)"), evaluateMath("1 km to m"), evaluateMath("x+1")]).toEqual([
    "4",
    "1000 m",
    null,
  ]);
  expect(evaluateMath('evaluate("1+1")')).toBe(null);
});
