import { toolAction } from "../../../../../tools/tool-input.ts";
import type { ThreadMessage } from "../../records/messages.ts";
import { isToolCall, type Segment } from "../../records/segments.ts";
import { type ContainerType, segmentRowKey, turnContainerKey } from "./render-block.ts";

export interface SegmentLeaf {
  key: string;
  segmentIndex: number;
  segment: Segment;
}

/** A turn holds texts and runs; a run holds only leaves. */
export interface SegmentContainer {
  key: string;
  containerType: ContainerType;
  children: SegmentTreeNode[];
  /** All that lie within, however deep. */
  segments: Segment[];
}

export type SegmentTreeNode = SegmentLeaf | SegmentContainer;

/** What a tree depends on beside its message. */
export interface TreeContext {
  isStreamingTail: boolean;
  /** The reply has been read while it was written, and its work is not to fold yet. */
  isHeldOpen?: boolean;
  /** Whether a segment was the first of its message until earlier ones were loaded. */
  wasFirst?(segmentKey: string): boolean;
}

export function isAnswerType(segment: Segment | undefined): boolean {
  return segment?.type === "text" || segment?.type === "summary";
}

/**
 * Folds the work of a reply into containers. Its answer stays outside, and so does what the agent
 * shows to the user on purpose. While the reply streams, nobody knows which text is the answer.
 */
export function buildSegmentTree(
  { id, segments }: ThreadMessage,
  { isStreamingTail, isHeldOpen, wasFirst }: TreeContext,
): SegmentTreeNode[] {
  const answerIndex = isStreamingTail
    ? segments.length
    : segments.findLastIndex((segment) => !isAnswerType(segment)) + 1;
  const leaves: Record<Place, SegmentLeaf[]> = { work: [], desktop: [], notify: [], answer: [] };
  segments.forEach((segment, segmentIndex) => {
    const place = segmentIndex < answerIndex ? placeOf(segment) : "answer";
    leaves[place].push({ key: segmentRowKey(id, segment, segmentIndex), segmentIndex, segment });
  });
  const { work, desktop, notify, answer } = leaves;
  // While it is held open, its containers are still those of the streaming reply.
  const isFolded = work.length > 1 || (isHeldOpen && work.length === 1 && answer.length > 0);
  return [...(isFolded ? [turnOf(id, work, wasFirst)] : work), ...desktop, ...notify, ...answer];
}

type Place = "work" | "desktop" | "notify" | "answer";

function placeOf(segment: Segment): Place {
  if (!isToolCall(segment)) return "work";
  const { name, input } = segment;
  if (name === "desktop" && toolAction(name, input) === "live_session_create") return "desktop";
  return name === "notify" ? "notify" : "work";
}

function turnOf(
  messageId: string,
  work: readonly SegmentLeaf[],
  wasFirst: TreeContext["wasFirst"],
): SegmentContainer {
  const children: SegmentTreeNode[] = [];
  let run: SegmentContainer | undefined;
  for (const leaf of work) {
    if (leaf.segment.type === "text") {
      run = undefined;
      children.push(leaf);
      continue;
    }
    if (!run) {
      run = { key: "", containerType: "run", children: [], segments: [] };
      children.push(run);
    }
    // A run that earlier steps have joined is still the one that the reader has opened.
    if (!run.key || wasFirst?.(leaf.key)) run.key = `${messageId}:run:${leaf.key}`;
    run.children.push(leaf);
    run.segments.push(leaf.segment);
  }
  const segments = work.map(({ segment }) => segment);
  return { key: turnContainerKey(messageId), containerType: "turn", children, segments };
}
