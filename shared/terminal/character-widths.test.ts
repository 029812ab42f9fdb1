/*
 * Checks that the widths of a text's code points add up to the columns expected.
 */
import { expect, test } from "vitest";
import { characterWidths } from "./character-widths.ts";

// The joined emoji take 2 + 0 + 2, since each sign is measured alone.
test.each([
  ["letters", "aé\u00adя→█", 6],
  ["accents of their own", "e\u0301", 1],
  ["wide letters", "漢字かな한글！", 14],
  ["emoji", "😀🚀✅⌛", 8],
  ["signs that are drawn as text", "❤✔⚠", 3],
  ["emoji that are joined", "👩‍💻", 4],
  ["rare letters", "𠀀", 2],
])("%s take as many columns as programs reckon", (_, text, columns) => {
  const widths = [...text].map((sign) => characterWidths.wcwidth(sign.codePointAt(0) ?? 0));
  expect(widths.reduce<number>((sum, width) => sum + width, 0)).toBe(columns);
});
