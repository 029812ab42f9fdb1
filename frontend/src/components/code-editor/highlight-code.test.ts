/*
 * Checks how a file name leads to a language, how code becomes coloured runs once a parser has
 * loaded, and how runs are cut into lines.
 */
import { when } from "mobx";
import { expect, test } from "vitest";
import { languageForFileName } from "./editor-languages.ts";
import { highlightCode, splitRunsIntoLines } from "./highlight-code.ts";

test.each([
  ["src/App.TSX", "typescript"],
  ["deploy/Dockerfile", "dockerfile"],
  [".env", "properties"],
  ["v1.js/README", undefined],
  ["", undefined],
])("knows the language of %j", (name, language) => {
  expect(languageForFileName(name)).toBe(language);
});

test.each([
  ["typescript", "let a: Size = <b />;", "Size", "typ"],
  ["javascript", "if (a) go();", "go", "fn"],
  ["html", "<p>a</p><script>return 1</script>", "return", "ctrl"],
  ["css", "a { top: 0 }", "top", "prop"],
  ["json", '{"a": null}', "null", "kw"],
  ["markdown", '[a](b "title")', '"title"', "str"],
])("colours %s once its parser is there, and loses no text", async (language, code, text, cls) => {
  // The first call answers one plain run and starts the load. `when` asks again once the
  // observable map of tokenizers has the language.
  await when(() => highlightCode(code, language).length > 1);
  const runs = highlightCode(code, language);
  expect(runs).toContainEqual({ text, cls });
  expect(runs.map((run) => run.text).join("")).toBe(code);
});

test("leaves a language without a parser plain", () => {
  // Every plain object inherits a "constructor", so this name would show a lookup that reaches the
  // prototype.
  expect(highlightCode("a b", "constructor")).toEqual([{ text: "a b" }]);
});

test("cuts a run that spans lines", () => {
  expect(splitRunsIntoLines([{ text: "a" }, { text: "b\n\nc", cls: "cmt" }])).toEqual([
    [{ text: "a" }, { text: "b", cls: "cmt" }],
    [],
    [{ text: "c", cls: "cmt" }],
  ]);
});
