import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { RowRange } from "./scroll-position.ts";

/** A question with its answer, or a notice with what follows it: the stretch over which a question stays on top. */
export interface Section {
  key: string;
  /** The rows of each, by their indexes. */
  messages: number[][];
}

function opensSection(block: RenderBlock | undefined): boolean {
  return block?.kind === "user" || block?.kind === "system";
}

/** The question or notice with which the section of a row begins, or -1. */
function startOfSection(blocks: readonly RenderBlock[], index: number): number {
  let start = index;
  while (start >= 0 && !opensSection(blocks[start])) start--;
  return start;
}

/** The same for the end of the list. Questions that wait behind an answer which is being written belong to that. */
export function startOfLastSection(
  blocks: readonly RenderBlock[],
  streamingIds: readonly string[],
): number {
  const answer = blocks.findLastIndex(({ kind }) => kind !== "user");
  const isWritten = streamingIds.includes(blocks[answer]?.messageId ?? "");
  return startOfSection(blocks, isWritten ? answer : blocks.length - 1);
}

/** The question further up that a row answers, or -1. */
export function questionAbove(blocks: readonly RenderBlock[], index: number): number {
  const start = startOfSection(blocks, index);
  return start < index && blocks[start]?.kind === "user" ? start : -1;
}

export function isAnsweredQuestion(blocks: readonly RenderBlock[], index: number): boolean {
  const next = blocks[index + 1];
  return blocks[index]?.kind === "user" && next !== undefined && !opensSection(next);
}

/** The drawn rows by section. A section keeps its key while the range moves, and so its rows keep their elements. */
export function sectionsOf(blocks: readonly RenderBlock[], range: RowRange): Section[] {
  const sections: Section[] = [];
  for (let index = range.first; index <= range.last; index++) {
    if (index === range.first || opensSection(blocks[index])) {
      sections.push({ key: blocks[startOfSection(blocks, index)]?.key ?? "", messages: [] });
    }
    const { messages = [] } = sections.at(-1) ?? {};
    const isNext = blocks[index]?.messageId !== blocks[index - 1]?.messageId;
    if (isNext || messages.length === 0) messages.push([index]);
    else messages.at(-1)?.push(index);
  }
  if (range.lead >= 0) sections[0]?.messages.unshift([range.lead]);
  return sections;
}
