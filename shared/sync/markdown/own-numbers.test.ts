import { expect, test } from "vitest";
import { areOwnNumbers } from "./own-numbers.ts";

test.each([
  ["Mai: Ann", "Mai: Bob", true],
  ["May: Ann", "May: Bob", true],
  ["May keep a pet", "May not smoke", false],
  ["des. Kari", "des. Ola", true],
  ["Des pommes", "Des poires", false],
  ["Pro: cheap", "Pro: fast", false],
])("whether the numbers before %j and %j are days: %s", (one, other, areDays) => {
  expect(areOwnNumbers([1, 2], [one, other])).toBe(areDays);
});
