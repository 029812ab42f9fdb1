/*
 * Checks how a component's name becomes a label for its host: kept when short, cut and hashed when
 * too long or reserved.
 */
import { expect, test } from "vitest";
import { previewComponentLabel } from "./preview-host.ts";

test.each([
  ["Dashboard", "dashboard"],
  [" My App!! ", "my-app"],
  ["abcdefghijklmnopqrstuvwxyz", "abcdefghijklmnopqrstuvwxyz"],
  ["Numbers of the quarter, by team", "numbers-of-the-qu-"],
  ["A table of words and their use", "a-table-of-words-"],
  ["tovane-live", "tovane-live-"],
])("the label of %j", (name, start) => {
  const label = previewComponentLabel(name);
  expect(label.startsWith(start)).toBe(true);
  // A start with a final hyphen expects a hash: at most 17 characters, a hyphen and 8 digits make
  // 26.
  expect(label.slice(start.length)).toMatch(start.endsWith("-") ? /^[\da-f]{8}$/ : /^$/);
});

test("a name without a Latin letter or digit has none", () => {
  expect(() => previewComponentLabel("板")).toThrow("cannot be converted to a DNS label");
});
