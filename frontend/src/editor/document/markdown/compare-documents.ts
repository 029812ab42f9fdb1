import type { Node, Schema } from "@tiptap/pm/model";
import { diffArrays } from "diff";
import { sourceOf, type Unit, unitsOf } from "./document-units.ts";
import { readMarkdown } from "./read-markdown.ts";

/** All blocks of both texts in one document. Those of one text only say in `comparison` which it is. */
export function compareDocuments(schema: Schema, before: string, after: string): Node {
  const [older, newer] = [before, after].map((text) => unitsOf(readMarkdown(schema, text).doc));
  const runs = diffArrays(older ?? [], newer ?? [], {
    comparator: (a, b) => sourceOf(a.node)?.text === sourceOf(b.node)?.text,
  });
  const blocks: Node[] = [];
  let openList: Node | null = null;
  for (const { value, added, removed } of runs) {
    const comparison = added ? "added" : removed ? "removed" : null;
    for (const { node, list } of value as Unit[]) {
      const marked = node.type.create({ ...node.attrs, comparison }, node.content);
      const last = blocks.at(-1);
      if (!list) blocks.push(marked);
      else if (last && openList?.type === list.type) {
        blocks[blocks.length - 1] = last.copy(last.content.addToEnd(marked));
      } else blocks.push(list.type.create(list.attrs, marked));
      openList = list;
    }
  }
  return schema.node("doc", null, blocks);
}
