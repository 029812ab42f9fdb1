/*
 * Checks that Markdown survives a trip through the editor: a text is read into a document, changed
 * and written back, and only what the change touched may differ. The sample files go through
 * general checks of the round trip, of the match between document positions and text offsets, and
 * of a change to their longer words. Tables of small texts then pin the exact output of single
 * edits. Where a test opens a text itself, the MarkdownDocument that read it also writes the
 * changed document.
 */
import { readdirSync, readFileSync } from "node:fs";
import type { Mark, Node } from "@tiptap/pm/model";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { Transform } from "@tiptap/pm/transform";
import { describe, expect, test } from "vitest";
import { WEB_ORIGIN } from "#shared/build-settings/public-addresses.ts";
import { MarkdownDocument } from "./markdown-document.ts";
import { type EditName, edited, faultsOf, linesOf, schema } from "./testing.ts";

/**
 * The slash at the end matters: without it, a file name resolved against this address would
 * replace the folder's name.
 */
const folder = new URL("./awkward-files/", import.meta.url);
/**
 * Read while the module loads, because describe.each and test.each need their rows before a test
 * runs. Whatever lies in the folder becomes a row, so a new sample needs no code here.
 */
const files = readdirSync(folder).map((name) => ({
  name,
  text: readFileSync(new URL(name, folder), "utf8"),
}));

/**
 * Makes a new MarkdownDocument for each call, and hands it out with the document because write,
 * offsetAt and positionAt are asked of the instance that did the reading.
 */
function open(text: string) {
  const markdown = new MarkdownDocument(schema);
  return { markdown, doc: markdown.read(text) };
}

/** Every place of a text in which words stand, with them. */
function wordsIn(doc: Node) {
  const words: { position: number; text: string; marks: readonly Mark[] }[] = [];
  doc.descendants((node, position) => {
    // Four letters or more leave letters on both sides of position + 2, where the tests look and
    // type, so that place is not at the edge of a word or a mark. A word that a mark splits is two
    // text nodes, and a part counts only if it has four letters itself.
    for (const { 0: text, index } of node.text?.matchAll(/\p{L}{4,}/gu) ?? []) {
      // A text node's position is the place before its first character, and both numbers count
      // UTF-16 units, so the sum is the place before the word.
      words.push({ position: position + index, text, marks: node.marks });
    }
  });
  return words;
}

describe.each(files)("$name", ({ text }) => {
  test("comes back as it was", () => {
    const { markdown, doc } = open(text);
    expect(markdown.write(doc)).toBe(text);
    // After a change is undone, the blocks are equal ones.
    expect(markdown.write(schema.nodeFromJSON(doc.toJSON()))).toBe(text);
  });

  test("a place in a word is the same in the text", () => {
    const { markdown, doc } = open(text);
    for (const { position, text: word, marks } of wordsIn(doc)) {
      // With a mark in its words, an address is no link any more, and the place is only near.
      if (marks.some(({ attrs }) => attrs.href?.includes(word))) continue;
      const offset = markdown.offsetAt(doc, position + 2);
      // For a word at position 10 the place is 12, and the two characters before its offset must
      // be the word's first two. The word stands in both arrays so that a failure names it.
      expect([word, text.slice(offset - 2, offset)]).toEqual([word, word.slice(0, 2)]);
      expect([word, markdown.positionAt(doc, offset)]).toEqual([word, position + 2]);
    }
  });

  test("a changed word is all that changes", () => {
    const { markdown, doc } = open(text);
    for (const { position, text: word, marks } of wordsIn(doc)) {
      // The new letters carry the marks of their word; without them they would break a bold or
      // linked run in two, and more than the word would change.
      const changed = new Transform(doc).insert(position + 2, schema.text("QQ", marks)).doc;
      const written = markdown.write(changed);
      // Takes out the first "QQ" only, so a sample must not have one of its own.
      expect(written.replace("QQ", ""), `changing "${word}"`).toBe(text);
      // A write that lost the change would pass the check above, as there would be nothing to take
      // out.
      expect(written).toContain("QQ");
    }
  });
});

// Each row has a text, an offset in it and the words that must follow the place found. Offset 25
// of the second row lies inside the address, so the place comes behind the link, before " three".
// Offset 45 of the table row is the blank line above "five".
test.each([
  ["# One\n", 0, "One"],
  ["one [two](https://a.example/b) three\n", 25, " three"],
  ["| one | two |\n| --- | --- |\n| three | four |\n\nfive\n", 45, "five"],
  ["- one\n- two\n", 6, "two"],
  ["one\n\n\ntwo\n", 5, "two"],
])(
  "finds the nearest place in the document for one between the words of %j",
  (text, offset, after) => {
    const { markdown, doc } = open(text);
    const position = markdown.positionAt(doc, offset);
    // A position between blocks can hold no cursor; TextSelection.between moves it to text near
    // by, and the check is on that place.
    const { selection } = EditorState.create({
      doc,
      selection: TextSelection.between(doc.resolve(position), doc.resolve(position)),
    });
    expect(doc.textBetween(selection.head, doc.content.size).startsWith(after)).toBe(true);
  },
);

test.each(files)("an edit in a line of $name changes no other block", ({ text }) => {
  expect([...faultsOf(text)]).toEqual([]);
});

// The third column is a line as linesOf gives it, not a line of the text: "three four" stands for
// two lines of the second row. Where "<!-- -->" is expected, the indented text below would
// otherwise be read as part of the new list item.
test.each<[string, string, string, EditName, string]>([
  ["a new item", "  - one\n  - two\n", "one", "Enter", "  - o\n  - ne\n  - two\n"],
  [
    "an item that moves into another",
    " *  one\n    two\n\n *  three\n    four\n *  five\n",
    "three four",
    "Tab",
    " *  one\n    two\n    *  three\n       four\n *  five\n",
  ],
  [
    "lists that meet",
    "* one\n\ntwo\n\n- three\n- four\n",
    "two",
    "list",
    "* one\n* two\n\n- three\n- four\n",
  ],
  ["code below a new list", "one\n\n    two\n", "one", "list", "- one\n\n<!-- -->\n\n    two\n"],
  ["blanks below a new list", "one\n\n  two\n", "one", "list", "- one\n\n<!-- -->\n\n  two\n"],
  ["code in an item", "-     one\n", "one", "Enter", "-     o\n      ne\n"],
  ["blanks behind HTML", "<p>one</p>  \n\ntwo\n", "<p>one</p>", "letter", "<p>oqne</p>  \n\ntwo\n"],
  [
    "a line with a no-break space",
    "one\n\n\u00a0\n\ntwo\n",
    "one",
    "letter",
    "oqne\n\n\u00a0\n\ntwo\n",
  ],
])("keeps the form of %s", (_, text, line, edit, expected) => {
  const { markdown, doc } = open(text);
  const place = linesOf(doc).find((one) => one.line === line);
  expect(markdown.write(edited(doc, place?.position ?? 0, edit))).toBe(expected);
});

// Rewriting a whole block in one standard form would alter the odd blanks of its other lines, and
// they would count as changed.
test.each([
  [
    "table",
    (index: number) => `| ${index}      | word ${index}    |`,
    "| No.    | Word    |\n|:-------|---------|\n",
  ],
  ["quote", (index: number) => `>  word ${index}  &amp;\n>\n>     code`, ""],
  ["item", (index: number) => `    +   word ${index}  &amp;`, "-   First\n\n"],
])("changes one line of a large %s", (_, line, head) => {
  // The indexes end at 499, so "word 250" stands in one line only.
  const text = head + Array.from({ length: 500 }, (_, index) => line(index)).join("\n");
  const { markdown, doc } = open(text);
  const { position = 0 } = linesOf(doc).find((one) => one.line.includes("word 250")) ?? {};
  const atEnd = new Transform(doc).insert(doc.resolve(position).end(), schema.text(" more"));
  for (const after of [edited(doc, position, "letter"), atEnd.doc]) {
    const written = markdown.write(after).split("\n");
    // Lines are compared by index, so a line added or lost at the change would shift those below
    // and make them differ too.
    const changed = text.split("\n").filter((one, index) => one !== written[index]);
    expect(changed).toEqual([expect.stringContaining("word 250")]);
  }
});

// A new item takes the number after the one it follows, and later items keep theirs: behind "4.
// May: Ann" comes 5, although Bob has 5 as well.
test.each([
  ["May: Ann", "4. May: Ann\n5.\n5. May: Bob\n"],
  ["May: Bob", "4. May: Ann\n5. May: Bob\n6.\n"],
])("a new item behind %j counts on, and all others stay on their days", (words, expected) => {
  const { markdown, doc } = open("4. May: Ann\n5. May: Bob\n");
  const { position = 0 } = linesOf(doc).find(({ line }) => line === words) ?? {};
  const atEnd = doc.resolve(position).end();
  expect(markdown.write(edited(doc, atEnd, "Enter"))).toBe(expected);
});

test("numbered items below a task become bullets with it", () => {
  const { markdown, doc } = open("- [ ] a\n  1. b\n  2. c\n");
  // Position 4 is behind "a": list, item and paragraph take one place each to open, and the letter
  // takes the fourth.
  expect(markdown.write(edited(doc, 4, "list"))).toBe("- a\n  - b\n  - c\n");
});

/**
 * The positions from find belong to the document before the edit, so a later step must add what an
 * earlier one put in. A split of depth 2 adds four places, which turns the end of "two" at + 3
 * into the start of the new item's words at + 7. Making the later change first avoids the sum.
 */
type Edit = (transform: Transaction, find: (words: string) => number) => void;

const paragraph = (text: string) => schema.node("paragraph", null, schema.text(text));
const app = `${WEB_ORIGIN}/ref/app/1`;
/**
 * Words in an item start two places in, one for the item and one for its paragraph. Rows below
 * thus take 2 from a word's position to get before its item, and 4 where the item holds a list
 * with the word.
 */
const item = (text: string) => schema.node("listItem", null, [paragraph(text)]);

// Each row has a name, a text, an edit and the exact result. In the first, the range from - 1 to +
// 4 takes the whole heading, and a blank line must part the paragraphs that now meet, or they
// would be read as one. Results also pin what stays unescaped: the stars in "$$a*b*c_1$$" belong
// to a formula, those in "$5 *or* $6" do not.
test.each<[string, string, Edit, string]>([
  [
    "keeps paragraphs apart whose heading is gone",
    "one\n# two\nthree\n",
    (tr, find) => tr.delete(find("two") - 1, find("two") + 4),
    "one\n\nthree\n",
  ],
  [
    "parts what is added at the end by a blank line, without which other programs see no list",
    "one\n",
    (tr) => tr.insert(tr.doc.content.size, schema.node("bulletList", null, [item("new")])),
    "one\n\n- new\n",
  ],
  [
    "goes on with the signs of a list, without a blank line",
    "* one\n* two\n\nthree\n",
    (tr, find) => tr.split(find("two") + 3, 2).insertText("new", find("two") + 7),
    "* one\n* two\n* new\n\nthree\n",
  ],
  [
    "begins a list in an item with the sign of the one around",
    "* one\n",
    (tr, find) => tr.insert(find("one") + 4, schema.node("bulletList", null, [item("new")])),
    "* one\n  * new\n",
  ],
  [
    "counts on",
    "1) one\n2) two\n",
    (tr, find) => tr.split(find("one") + 3, 2),
    "1) one\n2)\n3) two\n",
  ],
  [
    "leaves each appointment on its day when one before it goes",
    "4. Januar: Müller\n5. Januar: Weber\n6. Januar: Horn\n",
    (tr, find) => tr.delete(find("Januar: Weber") - 2, find("Januar: Horn") - 2),
    "4. Januar: Müller\n6. Januar: Horn\n",
  ],
  [
    "leaves them there when the month is a number",
    "4. 1. Müller\n5. 1. Weber\n6. 1. Horn\n",
    (tr, find) => tr.delete(find("Weber") - 4, find("Horn") - 4),
    "4. 1. Müller\n6. 1. Horn\n",
  ],
  [
    "counts items on that hold lists",
    "1. 1. a\n   2. b\n2. 1. c\n   2. d\n3. 1. e\n   2. f\n",
    (tr, find) => tr.delete(find("c") - 4, find("e") - 4),
    "1. 1. a\n   2. b\n2. 1. e\n   2. f\n",
  ],
  [
    "writes new lists and marks in its own way",
    "",
    (tr) => {
      // The empty text has no newline at its end, so the result has none either, unlike in the
      // rows that begin with one.
      const bold = schema.node("paragraph", null, schema.text("bold", [schema.mark("bold")]));
      const list = schema.node("bulletList", null, [item("a"), item("b")]);
      tr.replaceWith(0, tr.doc.content.size, [bold, list]);
    },
    "**bold**\n\n- a\n- b",
  ],
  [
    "keeps the line below a heading that gets more words",
    "One\n===\n",
    (tr, find) => tr.insertText(" two", find("One") + 3),
    "One two\n===\n",
  ],
  [
    "escapes no more signs than it must behind a break",
    "one\n",
    (tr, find) => {
      // Behind the break "#" begins a line and could be read as a heading, while "5." stands
      // within the line and can begin no list.
      const words = [schema.node("hardBreak"), schema.text("# __two__ (at 5.)")];
      tr.insert(find("one") + 3, words);
    },
    "one\\\n\\# \\_\\_two\\_\\_ (at 5.)\n",
  ],
  [
    "keeps signs outside of bold words that a letter follows",
    "",
    (tr) => {
      // In CommonMark, closing stars between a punctuation sign and a letter do not end bold text,
      // so the quotation marks have to move outside of the stars.
      const bold = schema.text("“你好”", [schema.mark("bold")]);
      tr.replaceWith(
        0,
        tr.doc.content.size,
        schema.node("paragraph", null, [bold, schema.text("了")]),
      );
    },
    "“**你好**”了",
  ],
  [
    "writes a rule in an item",
    "* one\n* two\n",
    (tr, find) => {
      // One place before the word and one behind it take in its paragraph, so the rule replaces
      // the block and not just its words. A rule of stars would merge with the item's own star
      // into a single rule.
      const [start, end] = [find("two") - 1, find("two") + 4];
      tr.replaceWith(start, end, schema.node("horizontalRule"));
    },
    "* one\n* ___\n",
  ],
  [
    "escapes only what would be read as something else",
    "one_two *three*\n",
    (tr, find) => tr.insertText("# 2 * 3 *x* notes.md ", find("one")),
    "\\# 2 \\* 3 \\*x\\* notes.md one_two *three*\n",
  ],
  [
    "leaves formulas as they are, beside what is escaped, and prices",
    "one\n",
    (tr, find) =>
      tr.insertText("$\\{x_1\\}$ *a* $$a*b*c_1$$ \\(a*b*c\\), $5 *or* $6 ", find("one")),
    "$\\{x_1\\}$ \\*a\\* $$a*b*c_1$$ \\(a*b*c\\), $5 \\*or\\* $6 one\n",
  ],
  [
    "makes no formula of what is in brackets behind an address",
    "one\n",
    (tr, find) => tr.insertText("https://a.example/b_c_d (old) *e* ", find("one")),
    "https\\:\\/\\/a\\.example\\/b\\_c\\_d (old\\) \\*e\\* one\n",
  ],
  [
    "reads mere words in escaped brackets as no formula",
    "two \\(old, now\\) one\n",
    (tr, find) => tr.insertText("and ", find("(old")),
    "two and \\(old, now\\) one\n",
  ],
  [
    "keeps a formula whose paragraph changes",
    "see $\\{x_1\\} * a*b$ and \\(a\\,b\\)\n",
    (tr, find) => tr.insertText("s", find("see") + 3),
    "sees $\\{x_1\\} * a*b$ and \\(a\\,b\\)\n",
  ],
  [
    "reads no formula where bold signs of money are",
    "**$** or **$** one\n",
    (tr, find) => tr.insertText("US", find("$")),
    "**US$** or **$** one\n",
  ],
  [
    "writes a new footnote",
    "one[^1]\n",
    (tr) => {
      // The size is taken before the first insert, so it is where the new paragraph begins. One
      // place to open it and six characters of "[^1]: " make + 7, right before "See".
      const { size } = tr.doc.content;
      tr.insert(size, paragraph("[^1]: See *there* [1]"));
      tr.insert(size + 7, schema.node("hardBreak"));
    },
    "one[^1]\n\n[^1]: \nSee *there* [1]\n",
  ],
  [
    "keeps the lines of code that has come into a paragraph",
    "one\n",
    (tr, find) => tr.insertText(" two_a = (3)\n  *b*", find("one") + 3),
    "one two\\_a = (3)\\\n  \\*b\\*\n",
  ],
  [
    "keeps mentions, pictures and ends of lines among words that are marked as code",
    `a ![b](c.png) [@d](${app})\\\ne\n`,
    (tr) => tr.addMark(1, tr.doc.child(0).nodeSize - 1, schema.mark("code")),
    `\`a \`![b](c.png)\` \`[@d](${app})\\\n\`e\`\n`,
  ],
  [
    "parts an address from the signs behind it",
    "See https://a.example/b_c.\n",
    (tr) => tr.addMark(1, tr.doc.child(0).nodeSize - 1, schema.mark("bold")),
    "**See <https://a.example/b_c>\\.**\n",
  ],
  [
    "ends a link before the end of its line",
    "| a |\n| --- |\n| b |\n",
    (tr, find) => {
      // The break carries the link as well, yet the link must close before it. A table row is one
      // line of text, so the break is written as a tag.
      const marks = [schema.mark("link", { href: "/c" })];
      const lineBreak = schema.node("hardBreak", null, undefined, marks);
      tr.replaceWith(find("b"), find("b") + 1, [
        schema.text("b", marks),
        lineBreak,
        schema.text("d"),
      ]);
    },
    "| a |\n| --- |\n| [b](/c)<br>d |\n",
  ],
  [
    "escapes no other cell for one whose code has no form in a table",
    "| a |\n| --- |\n| 1.5 (x_y) |\n",
    (tr, find) =>
      tr.replaceWith(find("a"), find("a") + 1, schema.text("a\\|b", [schema.mark("code")])),
    "| `a\\|b` |\n| --- |\n| 1.5 (x_y) |\n",
  ],
  [
    "writes nothing for an empty line",
    "one\n",
    (tr) => tr.insert(5, schema.node("paragraph")),
    "one\n",
  ],
  [
    "closes a fence before what follows",
    "~~~~\none\n",
    (tr) => tr.insert(tr.doc.content.size, paragraph("two")),
    "~~~~\none\n~~~~\n\ntwo\n",
  ],
  [
    "keeps a task that is in progress",
    "- [~] one\n",
    (tr, find) => tr.insertText("a ", find("one")),
    "- [~] a one\n",
  ],
  [
    "keeps the definition of a link whose words change",
    "see [home], *so*\nto say\n\n[home]: /index.md\n",
    (tr, find) => tr.insertText("s", find("home") + 4),
    "see [homes][home], *so*\nto say\n\n[home]: /index.md\n",
  ],
  [
    "keeps the names in links when the one before them goes",
    "[one][Home] [one][a] [two][Home][so][a]\n\n[home]: /index.md\n[a]: /a\n",
    (tr, find) => tr.insertText("als", find("so") + 1).delete(find("one"), find("one") + 4),
    "[one][a] [two][Home][salso][a]\n\n[home]: /index.md\n[a]: /a\n",
  ],
  [
    "writes the new number of an item in another one",
    "- one\n\n  4. two\n  5. three\n",
    (tr, find) => tr.setNodeAttribute(find("three") - 2, "value", 7),
    "- one\n\n  4. two\n  7. three\n",
  ],
  [
    "keeps the address that words are typed over",
    "see https://a.example/b\n",
    (tr, find) => tr.insertText("notes", find("https"), find("https") + 19),
    "see [notes](https://a.example/b)\n",
  ],
  [
    "writes the address of a link whose name means something else",
    "[one][a]\n\n[a]: /a\n",
    (tr, find) => {
      // The name "a" is defined as /a, but this link leads to /b; writing "[two][a]" would change
      // where it goes, so the address is written out.
      const link = schema.mark("link", { href: "/b", reference: "a" });
      tr.insert(find("one") + 3, schema.text(" two", [link]));
    },
    "[one][a] [two](/b)\n\n[a]: /a\n",
  ],
])("%s", (_, text, edit, expected) => {
  const { markdown, doc } = open(text);
  // A transaction and not a bare Transform, because the rows use insertText.
  const transform = EditorState.create({ doc }).tr;
  const find = (words: string) => {
    let found = -1;
    doc.descendants((node, position) => {
      const index = node.text?.indexOf(words) ?? -1;
      // Keeps the first match only. The words must lie within one text node, so a mark in the
      // middle of them gives -1.
      if (index >= 0 && found < 0) found = position + index;
    });
    return found;
  };
  edit(transform, find);
  expect(markdown.write(transform.doc)).toBe(expected);
});
