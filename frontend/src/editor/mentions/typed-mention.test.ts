/*
 * Pins down which text before the caret counts as a mention being typed.
 */
import { Schema } from "@tiptap/pm/model";
import { expect, test } from "vitest";
import { findTypedMention } from "./typed-mention.ts";

const schema = new Schema({ nodes: { doc: { content: "text*" }, text: {} } });

test.each([
  ["@", ""],
  ["ask @ada lo", "ada lo"],
  ["(@ada", "ada"],
  ["资料@报告", "报告"],
  ["これ＠", ""],
  ["@ada、@", ""],
  ["@ada bo@b", "ada bo@b"],
  ["ada@example.org", null],
  ["ada.@", null],
  ["https://example.org/@ada", null],
  ["R(T) @ 3 T", null],
])("what is typed as %j asks for %j", (text, query) => {
  // The "!" stands behind the position and must not reach the query. Text sits directly in the
  // document, so offsets equal positions.
  const doc = schema.node("doc", null, schema.text(`${text}!`));
  const $position = doc.resolve(text.length);
  expect(findTypedMention({ $position } as never)?.query ?? null).toBe(query);
});
