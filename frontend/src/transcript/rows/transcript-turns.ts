/*
 * Sorts the flat list of render blocks into turns and decides which of them are live. Grouping
 * joins neighbouring blocks of one assistant message. Picking the live block and filtering the
 * settled ones both look the segment up through the display, and the picked block is handed to the
 * filter so that it is not shown twice.
 */
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { isToolCall, type Segment } from "#shared/runtime/conversation/thread/records/segments.ts";

/** A compact transcript shows its rows by who speaks. */
export type TranscriptTurn =
  | { kind: "user"; key: string; block: RenderBlock }
  | { kind: "assistant"; key: string; messageId: string; blocks: RenderBlock[] };

export function groupTranscriptTurns(blocks: readonly RenderBlock[]): TranscriptTurn[] {
  const turns: TranscriptTurn[] = [];
  for (const block of blocks) {
    const { kind, key, messageId } = block;
    // Only the turn just before is looked at, so blocks of one message that a user block parts
    // become two turns.
    const last = turns.at(-1);
    if (kind === "user") turns.push({ kind, key, block });
    else if (last?.kind === "assistant" && last.messageId === messageId) last.blocks.push(block);
    else turns.push({ kind: "assistant", key, messageId, blocks: [block] });
  }
  return turns;
}

/** Where the last question begins, with its reply if it has one. */
export function liveTailStartIndex(turns: readonly TranscriptTurn[]): number {
  // For user, assistant, user, assistant the reply is at 3 and the tail starts at 2. With one more
  // question after it, the tail starts at 4. With no reply at all the index is -1, and the result
  // is 0.
  const reply = turns.findLastIndex(({ kind }) => kind === "assistant");
  if (reply < turns.length - 1) return reply + 1;
  return Math.max(0, turns[reply - 1]?.kind === "user" ? reply - 1 : reply);
}

/** The one row that stands for what the agent does just now. */
export function pickLiveBlock(
  display: ThreadDisplay,
  blocks: readonly RenderBlock[],
  live: boolean,
): RenderBlock | null {
  const showsWork = (block: RenderBlock) => {
    const segment = segmentOf(display, block);
    if (!segment) return block.kind === "assistant-empty";
    return segment.type !== "text" || hasContent(segment);
  };
  return (live && blocks.findLast(showsWork)) || null;
}

/** The rows of a turn that have something to show, without the live one. */
export function settledBlocks(
  display: ThreadDisplay,
  blocks: readonly RenderBlock[],
  liveBlock: RenderBlock | null,
): RenderBlock[] {
  const kept = blocks.filter((block) => {
    if (block.kind !== "assistant-segment") return block.kind !== "assistant-empty";
    const segment = segmentOf(display, block);
    return segment !== undefined && hasContent(segment);
  });
  // This comes before the live row is taken out, so a header stays when the live row is all there
  // is below it.
  if (kept.every(({ kind }) => kind === "container-header")) return [];
  return kept.filter(({ key }) => key !== liveBlock?.key);
}

function segmentOf(display: ThreadDisplay, { messageId, segmentIndex }: RenderBlock) {
  return display.segmentViewFor(messageId, segmentIndex)?.segment;
}

function hasContent(segment: Segment): boolean {
  // A tool call counts even without words; other segments need one character that is not white
  // space.
  return isToolCall(segment) || /\S/.test(segment.content);
}
