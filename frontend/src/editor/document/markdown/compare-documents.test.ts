import { getSchema } from "@tiptap/core";
import { expect, test } from "vitest";
import { TaskItemWithCheckbox } from "../task-item.ts";
import { compareDocuments } from "./compare-documents.ts";
import { documentNodes } from "./document-nodes.ts";

const schema = getSchema([...documentNodes, TaskItemWithCheckbox.configure({ nested: true })]);

test.each([
  ["a\n\nb\n", "a\n\n\n\nc\n", ["a", "-b", "+c"]],
  ["- a\n- b\n\nc\n", "- a\n- new\n- b\n\nc\n", ["a", "+new", "b", "c"]],
  ["a\n", "b\n", ["-a", "+b"]],
])("marks the blocks by which %j becomes %j", (before, after, expected) => {
  const shown: string[] = [];
  compareDocuments(schema, before, after).descendants(({ attrs, type, textContent }) => {
    if (type.name.endsWith("List")) return true;
    const sign = { added: "+", removed: "-" }[String(attrs.comparison)] ?? "";
    shown.push(sign + textContent);
    return false;
  });
  expect(shown).toEqual(expected);
});
