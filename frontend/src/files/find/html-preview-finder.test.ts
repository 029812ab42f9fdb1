// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { findTextRanges } from "./html-preview-finder.ts";

// Each row gives a query, the markup and the number of matches. Inline tags do not part a word,
// whereas blocks and `<br>` do, and a plain space finds a non-breaking one.
test.each([
  [
    "with marks",
    "<p>Find it <em>with</em> <strong>ma</strong>rks, <a>with <strong>marks</strong></a></p>",
    2,
  ],
  ["10 km", "<p>Only 10\u00a0km</p>", 1],
  ["one two", "<p>one </p><p>two</p><ul><li>one <p>two</p></li></ul><p>one <br>two</p>", 0],
  ["aa", "<p>a<em>aa</em>a</p>", 2],
])("finds %j as it reads", (query, html, count) => {
  const root = document.createElement("div");
  // The document of the tests knows of blocks only.
  root.innerHTML = `<style>em, strong, a { display: inline }</style>${html}`;
  document.body.append(root);
  const found = findTextRanges(root, query).map((range) => range.toString());
  // The non-breaking space is made plain again so that the found text can equal the query.
  expect(found.map((text) => text.replace("\u00a0", " "))).toEqual(Array(count).fill(query));
});
