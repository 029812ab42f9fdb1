/*
 * Checks that text edited with plain line feeds gets back its file's BOM and line ends, and that
 * an unedited text gives exactly the file.
 */
import { expect, test } from "vitest";
import { editorText } from "./editor-text.ts";
import { fileTextFrom } from "./line-ends.ts";

// In the second case X takes over the lone \r of the line it replaces.
test.each([
  ["\uFEFFone\r\ntwo\r\n", "one\n2\n", "\uFEFFone\r\n2\r\n"],
  ["a\r\nb\nc\rd", "a\nb\nX\nd", "a\r\nb\nX\rd"],
  ["a\r\nb\nc", "a\nnew\nnewer\nb\nc", "a\r\nnew\r\nnewer\r\nb\nc"],
  ["a\nb\r\nc\r\n", "c\n", "c\r\n"],
  ["a\r\nb", "a\nb\nc\n", "a\r\nb\r\nc\r\n"],
  ["a\r\n", "", ""],
  ["plain\n", "plain\nmore\n", "plain\nmore\n"],
])("of %j only the edited lines change", (fileText, edited, expected) => {
  expect(fileTextFrom(editorText(fileText), fileText)).toBe(fileText);
  expect(fileTextFrom(edited, fileText)).toBe(expected);
});
