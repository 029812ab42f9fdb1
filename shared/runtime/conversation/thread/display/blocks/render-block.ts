import { compareShallow } from "mobx";
import { isToolCall, type Segment } from "../../records/segments.ts";

/** All the work of a reply, or a run of steps within it. */
export type ContainerType = "turn" | "run";

/** A whole message, a segment at the top, the two kinds of header, a segment in a container. */
export type SpacingRole = "chrome" | "prose" | ContainerType | "leaf";

export type RenderBlockKind =
  "user" | "system" | "assistant-empty" | "assistant-segment" | "container-header";

export interface ActivityHeader {
  key: string;
  containerType: ContainerType;
  expanded: boolean;
  /** Some work inside is not over. */
  active: boolean;
  /** The message is the streaming tail; `streamingLabel` is shown then. */
  streaming: boolean;
  shimmer: boolean;
  /** What comes before the container is not loaded. */
  openTop: boolean;
  /** The container still grows. */
  openBottom: boolean;
  /** Only of a turn. */
  durationMs?: number;
  label: string;
  streamingLabel: string;
}

/** One row of the transcript. Never changed in place, and the same object while nothing in it changes. */
export interface RenderBlock {
  kind: RenderBlockKind;
  key: string;
  messageId: string;
  /** -1 unless the row is a segment. */
  segmentIndex: number;
  isMessageStart: boolean;
  isMessageEnd: boolean;
  isListEnd?: boolean;
  /** The first and the last row of a turn container. */
  isActivityStart?: boolean;
  isActivityEnd?: boolean;
  containerType?: ContainerType;
  header?: ActivityHeader;
  spacingRole: SpacingRole;
}

export const MESSAGE_GAP_PX = 16;
export const LEAF_GAP_PX = 6;

export function segmentRowKey(messageId: string, segment: Segment, index: number): string {
  const { type, order, segmentId } = segment;
  if (isToolCall(segment) && segment.id) return `${messageId}:tool:${segment.id}`;
  if (typeof order === "number") return `${messageId}:order:${order}:${type}`;
  return segmentId ? `${messageId}:segment:${segmentId}` : `${messageId}:index:${index}:${type}`;
}

export function turnContainerKey(messageId: string): string {
  return `${messageId}:turn`;
}

/** The space that the transcript leaves below a row. */
export function rowGapPx(row: RenderBlock, next: RenderBlock | null | undefined): number {
  if (row.isListEnd) return 0;
  if (row.isMessageEnd) return MESSAGE_GAP_PX;
  if (!next || row.spacingRole === "chrome" || next.spacingRole === "chrome") return 0;
  return row.spacingRole === "leaf" && next.spacingRole === "leaf" ? LEAF_GAP_PX : MESSAGE_GAP_PX;
}

export function renderBlocksEqual(a: RenderBlock, b: RenderBlock): boolean {
  return (
    a.key === b.key &&
    a.kind === b.kind &&
    a.messageId === b.messageId &&
    a.segmentIndex === b.segmentIndex &&
    a.isMessageStart === b.isMessageStart &&
    a.isMessageEnd === b.isMessageEnd &&
    a.containerType === b.containerType &&
    a.spacingRole === b.spacingRole &&
    !a.isListEnd === !b.isListEnd &&
    !a.isActivityStart === !b.isActivityStart &&
    !a.isActivityEnd === !b.isActivityEnd &&
    compareShallow(a.header, b.header)
  );
}
