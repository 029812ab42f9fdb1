import { Fragment, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";

/** How a block is written, of which the editor shows nothing. */
const writtenForm = ["source", "sign", "step"];

/**
 * Makes the document another one. Only what shows differently is replaced, so that the caret stays at its
 * place while someone else writes; how a block is written is noted on it without a touch.
 */
export function replaceDocument(tr: Transaction, target: Node) {
  const before = asShown(tr.doc);
  const after = asShown(target);
  const start = before.findDiffStart(after);
  const end = before.findDiffEnd(after);
  if (start !== null && end !== null) {
    // Text that repeats can be counted to both sides.
    const overlap = Math.max(0, start - Math.min(end.a, end.b));
    tr.replace(start, end.a + overlap, target.slice(start, end.b + overlap));
  }
  target.descendants((node, position) => {
    const now = tr.doc.nodeAt(position);
    for (const name of writtenForm) {
      if (now?.type === node.type && now.attrs[name] !== node.attrs[name]) {
        tr.setNodeAttribute(position, name, node.attrs[name]);
      }
    }
    return !node.isTextblock;
  });
}

function asShown({ content }: Node): Fragment {
  return Fragment.from(
    content.content.map((node) => {
      const attrs = { ...node.attrs };
      for (const name of writtenForm) if (name in attrs) attrs[name] = null;
      return node.type.create(attrs, node.isTextblock ? node.content : asShown(node), node.marks);
    }),
  );
}
