import { Fragment, type Mark, type Node } from "@tiptap/pm/model";

const marksOfWords = ["bold", "italic", "strike"];

const signsAtStart = /^[\p{P}\p{S}]+/u;
const signsAtEnd = /[\p{P}\p{S}]+$/u;
const letterAtStart = /^[^\s\p{P}\p{S}]/u;
const letterAtEnd = /[^\s\p{P}\p{S}]$/u;

/**
 * Leaves the signs around bold, italic and struck words out of the mark where a letter precedes or follows them, as in
 * "**“so”**it": no reader of markdown would see a mark there.
 */
export function withPlainEnds(block: Node): Node {
  const children = block.isTextblock
    ? marksOfWords.reduce<readonly Node[]>(withPlainEndsOf, block.children)
    : block.children.map(withPlainEnds);
  return block.copy(Fragment.from(children));
}

function withPlainEndsOf(nodes: readonly Node[], name: string): readonly Node[] {
  const markOf = (node?: Node) => node?.marks.find(({ type }) => type.name === name);
  const result: Node[] = [];
  for (let index = 0; index < nodes.length; ) {
    const start = index;
    while (markOf(nodes[index])) index++;
    const mark = markOf(nodes[start]);
    if (mark)
      result.push(...withoutEnds(nodes.slice(start, index), mark, nodes[start - 1], nodes[index]));
    else result.push(nodes[index++] as Node);
  }
  return result;
}

function withoutEnds(words: readonly Node[], mark: Mark, before?: Node, after?: Node): Node[] {
  const [first, last] = [words[0] as Node, words.at(-1) as Node];
  const meetsBefore = letterAtEnd.test(wordsOf(before)) && !letterAtStart.test(wordsOf(first));
  const meetsAfter = letterAtStart.test(wordsOf(after)) && !letterAtEnd.test(wordsOf(last));
  // Quotes and brackets stay together.
  const isPair = /^[\p{Ps}\p{Pi}]/u.test(wordsOf(first)) && /[\p{Pe}\p{Pf}]$/u.test(wordsOf(last));
  let parts = [...words];
  if (meetsBefore || (meetsAfter && isPair)) {
    const { length } = signsAtStart.exec(wordsOf(first))?.[0] ?? "";
    parts = [...splitAt(first, length || first.nodeSize, mark, true), ...parts.slice(1)];
  }
  if (meetsAfter || (meetsBefore && isPair)) {
    const end = parts.at(-1) as Node;
    const { length } = signsAtEnd.exec(wordsOf(end))?.[0] ?? "";
    parts = [
      ...parts.slice(0, -1),
      ...splitAt(end, length ? end.nodeSize - length : 0, mark, false),
    ];
  }
  return parts;
}

/** Nothing for what is written between signs of its own, such as code and pictures. */
function wordsOf(node?: Node): string {
  const isCode = node?.marks.some(({ type }) => type.name === "code");
  return isCode ? "" : (node?.text ?? "");
}

/** In two, of which the first or the second is without the mark. */
function splitAt(node: Node, place: number, mark: Mark, isFirstPlain: boolean): Node[] {
  const plain = (part: Node) => part.mark(mark.removeFromSet(part.marks));
  if (place <= 0) return [isFirstPlain ? node : plain(node)];
  if (place >= node.nodeSize) return [isFirstPlain ? plain(node) : node];
  const [first, second] = [node.cut(0, place), node.cut(place)];
  return isFirstPlain ? [plain(first), second] : [first, plain(second)];
}
