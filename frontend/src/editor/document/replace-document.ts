import { Fragment, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";

/**
 * Makes the document another one. Only the words that differ are replaced, so that the caret stays at its
 * place while someone else writes; how a block stands in its text is noted on it without a touch.
 */
export function replaceDocument(tr: Transaction, target: Node) {
  const before = withoutSources(tr.doc);
  const after = withoutSources(target);
  const start = before.findDiffStart(after);
  const end = before.findDiffEnd(after);
  if (start !== null && end !== null) {
    // Text that repeats can be counted to both sides.
    const overlap = Math.max(0, start - Math.min(end.a, end.b));
    tr.replace(start, end.a + overlap, target.slice(start, end.b + overlap));
  }
  target.descendants((node, position) => {
    const { source } = node.attrs;
    const now = tr.doc.nodeAt(position);
    if (source && now && now.attrs.source !== source && now.type === node.type) {
      tr.setNodeAttribute(position, "source", source);
    }
    return node.type.name.endsWith("List");
  });
}

function withoutSources({ content }: Node): Fragment {
  return Fragment.from(
    content.content.map((node) => {
      const children = node.type.name.endsWith("List") ? withoutSources(node) : node.content;
      return node.type.create({ ...node.attrs, source: null }, children, node.marks);
    }),
  );
}
