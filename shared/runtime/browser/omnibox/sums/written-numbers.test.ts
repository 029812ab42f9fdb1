import { afterAll, expect, test } from "vitest";
import { activateLocale } from "../../../../locale/catalogs.ts";
import { evaluateMath } from "./evaluate-math.ts";
import { readNumbers, writeNumbers } from "./written-numbers.ts";

afterAll(() => activateLocale("en"));

test.each([
  ["de", "1.250*3", "3750"],
  ["de", "12,50*4", "50"],
  ["de", "1.234.567,5*2", "2469135"],
  ["de", "1.5*3", "4,5"],
  ["de", "0.125*2", "0,25"],
  ["de", "10 km to miles", "6,2137 miles"],
  ["de", "max(1,5)+0", "5"],
  ["de", "sqrt((1,5+2,5)*4)", "4"],
  ["de", "max(1.250,3)+0,5", "1250,5"],
  ["de", "[1.5,2]*3", "[4.5, 6]"],
  ["de", "12,5 in", null],
  ["en", "1,250*3", "3750"],
  ["en", "1.250*3", "3.75"],
  ["en", "max(1,250)+0", "250"],
  ["en", "12,50*4", null],
  ["hi", "1,00,000*2", "200000"],
  ["fr", "1.250*3", "3,75"],
])("in %s, %s is %s", async (language, typed, result) => {
  await activateLocale(language);
  const found = evaluateMath(readNumbers(typed));
  expect(found && writeNumbers(found)).toBe(result);
});
