/*
 * Checks that an address in a document resolves to the file it names, and that a file's path is
 * found again in a document's text. The two functions go opposite ways: pathBeside decodes one
 * address into a path, while isNamedIn writes a path in several spellings and searches the text
 * for each.
 */
import { expect, test } from "vitest";
import { isNamedIn, pathBeside } from "./path-beside.ts";

// "100%.md" is no valid escape, so decoding fails and the name stays as written.
test.each([
  ["docs/a.md", "other.md#part", "docs/other.md", "#part"],
  ["docs/100%.md", "../my%20notes.md", "my notes.md", ""],
  ["docs/a.md", "100%.md", "docs/100%.md", ""],
  ["docs/a.md", "/top.md", "top.md", ""],
  ["docs/a.md", "./img/?raw=true", "docs/img/", ""],
  ["/home/anna/a.md", "b.md", "/home/anna/b.md", ""],
  ["/home/anna/a.md", "/etc/hosts", "/etc/hosts", ""],
])("in %s, %s names %s", (document, address, path, hash) => {
  expect(pathBeside(document, address)).toEqual({ path, hash });
});

test.each(["https://example.com/a.md", "//example.com", "mailto:a@b.c", "www.example.com"])(
  "%s names no file",
  (address) => expect(pathBeside("a.md", address)).toBeNull(),
);

// Folders shared with the document are dropped first, so "site/style.css" is sought as "style.css"
// and "/site/style.css". The last row drops everything, and an empty way counts as not named.
test.each([
  ["site/index.html", "site/style.css", '<link href="style.css">', true],
  ["site/index.html", "site/style.css", '<link href="./style.css?v=2">', true],
  ["site/index.html", "site/style.css", '<link href="/site/style.css">', true],
  [
    "site/index.html",
    "site/style.css",
    '<link href="../style.css"><link href="css/style.css">',
    false,
  ],
  ["site/index.html", "other/style.css", '<link href="style.css">', false],
  ["site/index.html", "style.css", '<link href="style.css">', false],
  ["site/index.html", "look.css", "@import url(../look.css)", true],
  ["site/index.html", "site/data.js", 'fetch("data.json")', false],
  ["site/index.html", "site/site/a.js", '<script src="site/a.js">', true],
  ["my notes/a.md", "my notes/img/a (1).png", "![](img/a%20%281%29.png)", true],
  ["/home/anna/a.md", "/home/anna/größe.png", "![](größe.png)", true],
  ["notes/a.md", "notes", "- Buy milk\n- Call Anna", false],
])("in %s, a change of %s counts for %s: %s", (document, path, text, isNamed) => {
  expect(isNamedIn(text, document, path)).toBe(isNamed);
});
