/*
 * Checks that a text read into paragraphs is written back unchanged, including labels with
 * brackets or backslashes.
 */
import { expect, test } from "vitest";
import { mentionMarkdownLink, mentionUrl } from "#shared/url/mention-links.ts";
import { parseMessageDocument, serializeMessageDocument } from "./message-text.ts";

function linkTo(label: string): string {
  const url = mentionUrl({ id: "", type: "file", label, containerId: "c1", path: label });
  return mentionMarkdownLink({ label, url });
}

test.each([
  ["", [[]]],
  ["one\n\n  two \n", [["one"], [], ["  two "], []]],
  [`see ${linkTo("report (1).pdf")}.`, [["see ", "@report (1).pdf", "."]]],
  [`${linkTo("a]b.txt")}${linkTo("c\\d.txt")}\nend`, [["@a]b.txt", "@c\\d.txt"], ["end"]]],
  [`x[0\n[${linkTo("a[1].txt")}]`, [["x[0"], ["[", "@a[1].txt", "]"]]],
  ["[there](https://example.com/ref/thread/1)", [["[there](https://example.com/ref/thread/1)"]]],
])("reads %j and writes it back as it was", (text, lines) => {
  const document = parseMessageDocument(text);
  // A mention is shown as "@" and its label, as a separate entry, so chips and plain text can be
  // told apart.
  const shown = document.map(({ content }) =>
    content?.map((node) => node.text ?? `@${Object(node.attrs).label}`),
  );
  expect(shown).toEqual(lines);
  expect(serializeMessageDocument(document)).toBe(text);
});

// The text becomes "one" with two breaks, one from the hardBreak and one from the paragraph. Only
// the paragraph's is cut off.
test("writes a line break for a break inside a paragraph, also at its end", () => {
  const content = [{ type: "text", text: "one" }, { type: "hardBreak" }];
  expect(serializeMessageDocument([{ type: "paragraph", content }])).toBe("one\n");
});
