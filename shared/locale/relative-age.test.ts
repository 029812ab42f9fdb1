/*
 * Pins the edges between units for both ways of writing an age, and the Japanese spacing. Ages are
 * taken from a fixed "now", so the clock plays no part.
 */
import { expect, onTestFinished, test } from "vitest";
import { activateLocale } from "./catalogs.ts";
import { formatRelativeAge, relativeAgeLabel } from "./relative-age.ts";

test.each([
  [-5000, "Just now"],
  [59_999, "Just now"],
  [3_599_000, "59m ago"],
  [3_600_000, "1h ago"],
  [86_399_999, "23h ago"],
  [86_400_000, "1d ago"],
])("what is %i ms old is %j", (age, text) => {
  expect(formatRelativeAge(1e12 - age, 1e12)).toBe(text);
});

test.each([
  [-5, "now"],
  [59, "now"],
  [61, "1m"],
  [3600, "1h"],
  [25 * 3600, "1d"],
  [8 * 86_400, "1w"],
])("%d seconds ago is %s", (seconds, label) => {
  expect(relativeAgeLabel(1e12 - seconds * 1000, 1e12)).toBe(label);
});

test("Japanese joins a number and its unit", async () => {
  onTestFinished(async () => void (await activateLocale("en")));
  await activateLocale("ja");
  // The label's moment is 1 because it takes 0 for unknown and returns an empty text.
  expect([formatRelativeAge(0, 300_000), relativeAgeLabel(1, 300_001)]).toEqual(["5分前", "5分"]);
});
