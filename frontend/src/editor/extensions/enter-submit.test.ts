import { Schema } from "@tiptap/pm/model";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import { expect, test } from "vitest";
import { deleteToBlockStart } from "./enter-submit.ts";

const schema = new Schema({ nodes: { doc: { content: "p+" }, p: { content: "text*" }, text: {} } });
const doc = schema.node(
  "doc",
  null,
  ["one", "two three"].map((text) => schema.node("p", null, schema.text(text))),
);

test.each([
  ["within a paragraph", 10, 10, "one|three"],
  ["at its start", 6, 6, "one|two three"],
  ["with a selection", 9, 11, "one|twohree"],
])("Command+Backspace %s", (_, from, to, left) => {
  let state = EditorState.create({ doc, selection: TextSelection.create(doc, from, to) });
  expect(deleteToBlockStart(state, (change) => (state = state.apply(change)))).toBe(true);
  expect(state.doc.textBetween(0, state.doc.content.size, "|")).toBe(left);
});
