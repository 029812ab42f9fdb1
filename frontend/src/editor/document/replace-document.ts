import { Fragment, type Node } from "@tiptap/pm/model";
import { type Selection, TextSelection, type Transaction } from "@tiptap/pm/state";
import { insertPoint, ReplaceStep, Transform } from "@tiptap/pm/transform";
import { diffArrays } from "diff";
import { meaningOf } from "./markdown/text-meaning.ts";

/** How a block is written, of which the editor shows nothing. */
const writtenForm = ["source", "sign", "step", "isIndented", "isInner"];

/** Where more than this differs, all from the first to the last change is replaced. */
const longestSearched = 100_000;
/** Most searches take less than a millisecond. On a busy machine one that ends too soon would cost the caret its place. */
const searchLimits = { timeout: 200, maxEditLength: 1000 };

/** A word, or one end of a block. */
interface Piece {
  key: string;
  size: number;
}

/**
 * Makes the document another one. Only what shows differently is replaced, so that the caret stays at its
 * place while someone else writes, and so does what stands there and in no text.
 */
export function replaceDocument(tr: Transaction, target: Node) {
  const unsaid = unsaidAtCaret(tr.selection);
  if (!unsaid) {
    replaceShown(tr, target);
    return;
  }
  const { start, end, content } = unsaid;
  const said = new Transform(tr.doc);
  if (end > start) said.delete(start, end);
  replaceShown(said, target);
  const whole = new Transform(target);
  // More words of others may stand behind the last one, and more paragraphs below.
  const place = said.mapping.map(start, content.firstChild?.isInline ? 1 : -1);
  const caret = insertUnsaid(whole, unsaid, place);
  replaceShown(tr, whole.doc);
  tr.setSelection(TextSelection.near(tr.doc.resolve(caret), -1));
}

/** What the user has written and markdown can't say: an empty paragraph, or the blanks behind a last word. */
interface Unsaid {
  start: number;
  end: number;
  /** Of the node that holds it. */
  depth: number;
  content: Fragment;
}

function unsaidAtCaret({ $from, empty }: Selection): Unsaid | null {
  const { doc, parent, parentOffset, depth, pos } = $from;
  // All blanks of code are in its text.
  if (!empty || !parent.isTextblock || parent.type.spec.code) return null;
  if (!meaningOf(parent)) {
    const content = Fragment.from(parent.type.create(null, parent.content));
    const place = { start: $from.before(), end: $from.after(), depth: depth - 1, content };
    if ($from.node(-1).childCount > 1) return place;
    // An item that has nothing else is written, and so is the cell of a table. An empty document has its line
    // below the text that comes, where it doesn't show.
    return depth === 1 ? { ...place, start: doc.content.size } : null;
  }
  const words = parent.textBetween(0, parentOffset, null, ({ type }) =>
    type.name === "hardBreak" ? "\n" : "x",
  );
  const { length } = words.replace(/[ \t\n]+$/, "");
  const others = parent.content.cut(0, length).append(parent.content.cut(parentOffset));
  const isSaid = meaningOf(parent.copy(others)) !== meaningOf(parent);
  if (length === parentOffset || isSaid) return null;
  const content = parent.content.cut(length, parentOffset);
  return { start: $from.start() + length, end: pos, depth, content };
}

/** Answers where the caret is then. */
function insertUnsaid(tr: Transform, { content, depth }: Unsaid, place: number): number {
  const $place = tr.doc.resolve(place);
  const [first] = content.content;
  if (!first) return place;
  if (first.isInline) {
    const { isTextblock, spec } = $place.parent.type;
    if (!isTextblock || spec.code) return place;
    tr.insert(place, content);
    return place + content.size;
  }
  let near = place;
  if ($place.depth > depth) {
    const isAtStart = place === $place.start(depth + 1);
    near = isAtStart ? $place.before(depth + 1) : $place.after(depth + 1);
  }
  const start = insertPoint(tr.doc, near, first.type) ?? $place.after(1);
  const known = tr.doc.nodeAt(start);
  const isThere = known?.type === first.type && known.childCount === 0;
  tr.insert(isThere ? start + 1 : start, isThere ? first.content : content);
  return start + 1 + first.content.size;
}

/** How a block is written is noted on it without a touch. */
function replaceShown(tr: Transform, target: Node) {
  replaceWords(tr, target);
  // What has changed too much for that, or would not have fitted in between.
  const range = changedRange(tr.doc, target);
  if (range) {
    const slice = target.slice(range.start, range.targetEnd);
    // To fit it in could make two blocks of one, and each would be written as all of that.
    const { failed } = tr.maybeStep(new ReplaceStep(range.start, range.end, slice));
    if (failed) tr.replaceWith(0, tr.doc.content.size, target.content);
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

/** Others may have written before the caret and behind it. */
function replaceWords(tr: Transform, target: Node) {
  const range = changedRange(tr.doc, target);
  if (!range || range.end + range.targetEnd - 2 * range.start > longestSearched) return;
  const { start, end, targetEnd } = range;
  const before = [...piecesOf(tr.doc, 0, start, end)];
  const after = [...piecesOf(target, 0, start, targetEnd)];
  const options = { ...searchLimits, comparator: (a: Piece, b: Piece) => a.key === b.key };
  const steps: ReplaceStep[] = [];
  let [from, targetFrom, to, targetTo] = [start, start, start, start];
  const endChange = () => {
    if (to > from || targetTo > targetFrom) {
      steps.push(new ReplaceStep(from, to, target.slice(targetFrom, targetTo)));
    }
  };
  for (const { value, added, removed } of diffArrays(before, after, options) ?? []) {
    const size = value.reduce((sum, piece) => sum + piece.size, 0);
    if (added) targetTo += size;
    else if (removed) to += size;
    else {
      endChange();
      [from, targetFrom] = [to + size, targetTo + size];
      [to, targetTo] = [from, targetFrom];
    }
  }
  endChange();
  // From the end, so that the places of the others still hold.
  for (const step of steps.reverse()) tr.maybeStep(step);
}

/** Between the first and the last difference that shows; null without one. */
function changedRange(doc: Node, target: Node) {
  const before = asShown(doc);
  const after = asShown(target);
  const start = before.findDiffStart(after);
  const end = before.findDiffEnd(after);
  if (start === null || end === null) return null;
  // Text that repeats can be counted to both sides.
  const overlap = Math.max(0, start - Math.min(end.a, end.b));
  return { start, end: end.a + overlap, targetEnd: end.b + overlap };
}

function* piecesOf(parent: Node, start: number, from: number, to: number): Iterable<Piece> {
  let position = start;
  for (const node of parent.children) {
    const end = position + node.nodeSize;
    const marks = JSON.stringify(node.marks);
    if (end > from && position < to && node.isText) {
      const text = node.textContent.slice(Math.max(0, from - position), to - position);
      for (const [word] of text.matchAll(/[\p{L}\p{N}_]+|./gsu)) {
        yield { key: marks + word, size: word.length };
      }
    } else if (end > from && position < to) {
      const attrs = JSON.stringify(shownAttrs(node));
      if (position >= from) yield { key: `<${node.type.name}${attrs}${marks}`, size: 1 };
      yield* piecesOf(node, position + 1, from, to);
      if (!node.isLeaf && end <= to) yield { key: ">", size: 1 };
    }
    position = end;
  }
}

function shownAttrs({ attrs }: Node): Node["attrs"] {
  const shown = { ...attrs };
  for (const name of writtenForm) if (name in shown) shown[name] = null;
  return shown;
}

function asShown({ content }: Node): Fragment {
  return Fragment.from(
    content.content.map((node) => {
      const inner = node.isTextblock ? node.content : asShown(node);
      return node.type.create(shownAttrs(node), inner, node.marks);
    }),
  );
}
