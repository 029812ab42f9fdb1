import { getSchema } from "@tiptap/core";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { documentNodes } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { replaceDocument } from "./replace-document.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

// On a busy machine the search for differences would run out of time.
beforeAll(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterAll(() => void vi.useRealTimers());

const schema = getSchema([...documentNodes, TaskItemWithCheckbox.configure({ nested: true })]);

test.each([
  ["# One\n\ntwo three\n\n- four\n", "# Ones\n\ntwo three\n\n- four\n"],
  ["# One\n\ntwo three\n\n- four\n", "# One\n\ntwo three\n\n* four\n\nnew\n"],
  ["two three\n", "new\n\n***\n\ntwo three\n"],
  ["one one\n\ntwo three\n", "one\n\ntwo three\n"],
  ["one two three four\n", "one 1 two three 2 four\n"],
  ["one\n\n*two* three four\n\nfive\n", "ones\n\n**two** three 2 four\n\nfives\n\nsix\n"],
  ["one\n\ntwo three\n\nfive\n", "one\n\n1\n\ntwo three\n\nfive\n\nsix\n"],
  ["- one\n- two three four\n", "- ones\n- 2 three 4\n- five\n"],
  ["one\n\ntwo three\n", "# ones\n\ntwo three 2\n"],
  ["three\n\n| a |\n|---|\n| b |\n\nlast\n", "three\n\n| a |\n|---|\n| b |\nlast\n"],
  [
    "| one | two |\n|---|---|\n| a | three |\n",
    "| 1 | two |\n|---|---|\n| b | three |\n| c | d |\n",
  ],
])("the caret stays in its word while %j becomes %j", (text, next) => {
  const markdown = new MarkdownDocument(schema);
  const state = EditorState.create({ doc: markdown.read(text) });
  let caret = 0;
  state.doc.descendants((node, position) => {
    const index = node.text?.indexOf("three") ?? -1;
    if (index >= 0) caret = position + index + 2;
  });
  const tr = state.tr.setSelection(TextSelection.create(state.doc, caret));
  replaceDocument(tr, markdown.read(next));
  markdown.adopt(tr.doc);
  const { nodeBefore, nodeAfter } = tr.selection.$from;
  expect(`${nodeBefore?.text}|${nodeAfter?.text}`).toContain("th|ree");
  expect(markdown.write(tr.doc)).toBe(next);
});

const enter = (tr: Transaction) => tr.split(tr.selection.head);
const blank = (tr: Transaction) => tr.insertText(" ");
const lineBreak = (tr: Transaction) => tr.replaceSelectionWith(schema.node("hardBreak"));

test.each([
  [enter, "one\n\ntwo\n", "ones\n\n2 two\n", "ones\n\nnew\n\n2 two\n"],
  [enter, "one\n\ntwo\n", "one\n\n2\n\ntwo\n", "one\n\nnew\n\n2\n\ntwo\n"],
  [enter, "one\n", "one\n\ntwo\n", "one\n\nnew\n\ntwo\n"],
  [enter, "one\n\ntwo\n", "two\n", "new\n\ntwo\n"],
  [enter, "* a\n* one\n\ntwo\n", "* a\n* one\n\n2\n", "* a\n* one\n\n  new\n\n2\n"],
  [enter, "> one\n\ntwo\n", "> ones\n\ntwo\n", "> ones\n>\n> new\n\ntwo\n"],
  [blank, "one\n\ntwo\n", "ones\n\n2 two\n", "ones new\n\n2 two\n"],
  [blank, "one\n\ntwo\n", "one\n\n2\n\ntwo\n", "one new\n\n2\n\ntwo\n"],
  [blank, "- **one**\n- two\n", "- **one**\n- 2\n", "- **one new**\n- 2\n"],
  [lineBreak, "# a\n\none\n\ntwo\n", "# b\n\none\n", "# b\n\none\\\nnew\n"],
])("what is typed after %o goes on there while %j becomes %j", (key, text, next, expected) => {
  const markdown = new MarkdownDocument(schema);
  const state = EditorState.create({ doc: markdown.read(text) });
  let end = 0;
  state.doc.descendants((node, position) => {
    if (node.text === "one") end = position + node.nodeSize;
  });
  const typing = state.tr.setSelection(TextSelection.create(state.doc, end));
  key(typing);
  const { tr } = state.apply(typing);
  replaceDocument(tr, markdown.read(next));
  markdown.adopt(tr.doc);
  expect(markdown.write(tr.doc)).toBe(next);
  expect(markdown.write(tr.insertText("new").doc)).toBe(expected);
});

test("the first words of a document take the place of its empty line", () => {
  const markdown = new MarkdownDocument(schema);
  const { tr } = EditorState.create({ doc: markdown.read("") });
  replaceDocument(tr, markdown.read("one\n"));
  expect(tr.doc.textBetween(0, tr.selection.head)).toBe("one");
});

test("blanks in the line below the last block stay there", () => {
  const markdown = new MarkdownDocument(schema);
  const read = (text: string) => {
    const { content } = markdown.read(text);
    return schema.node("doc", null, content.addToEnd(schema.node("paragraph")));
  };
  const { tr } = EditorState.create({ doc: read("- one\n") });
  tr.setSelection(TextSelection.atEnd(tr.doc)).insertText("  ");
  replaceDocument(tr, read("- ones\n"));
  expect(markdown.write(tr.insertText("new").doc)).toBe("- ones\n\nnew\n");
});
