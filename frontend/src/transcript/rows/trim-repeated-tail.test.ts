/*
 * Checks that prose repeated at least six times at the end shrinks to one copy, and that other
 * repeats stay whole.
 */
import { expect, test } from "vitest";
import { trimRepeatedTail } from "./trim-repeated-tail.ts";

/**
 * Forty characters with its last space, which is just the shortest unit that gets trimmed.
 */
const unit = "The same sentence, once more and again. ";

test.each([
  ["six copies", `Start. ${unit.repeat(6)}`, `Start. ${unit}`],
  ["copies that also pair up", unit.repeat(12), unit],
  ["five copies", `${"Start. ".repeat(9)}!${unit.repeat(5)}`, null],
  ["copies before the end", `${unit.repeat(6)}End.`, null],
  ["figures", "0".repeat(300), null],
  [
    "rows of a table",
    `| a | b |\n|---|---|\n${"| the same words | in each of the rows |\n".repeat(9)}`,
    null,
  ],
  ["code", `\`\`\`\n${"call the same function with a value;\n".repeat(9)}`, null],
  ["white space", `Start.${" ".repeat(400)}`, null],
])("trims %s", (_name, text, trimmed) => {
  // A null in the table means that the text comes back unchanged.
  expect(trimRepeatedTail(text)).toBe(trimmed ?? text);
});
