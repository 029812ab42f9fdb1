/*
 * Turns one wire event of the stream into at most one `ThreadEvent`, and lets the gates decide
 * first whether the event is new. `Gates` asks about the sequence number first, then about the
 * position in the message, and stops at the first refusal. A passed question also moves the cursor
 * behind it, so an event must be decoded once and in the order of its arrival. Checks of the
 * payload that stand before a gate therefore leave the cursor as it was, while those behind it do
 * not. The callbacks hear of the verdicts and do not influence them.
 */
import { attempt } from "../../../../attempt.ts";
import { isRecord } from "../../../../json.ts";
import type {
  ChatStreamEvent,
  DeltaPosition,
  EventNumber,
  JsonRecord,
  SegmentPosition,
  ToolCallMeta,
} from "../../../../types/chat.ts";
import { segmentFromRow } from "../records/segments.ts";
import type { GateVerdict, OrderKind, StreamCursor } from "./stream-cursor.ts";
import type { ThreadEvent } from "./thread-events.ts";

/**
 * What a callback learns of the event: the sequence gate fills `epochId` and `sequence`, the other
 * gates fill the position. `delta` holds the `deltaIndex`, and `gap` is set for skipped events
 * alone.
 */
export interface GateInfo extends Partial<EventNumber>, Partial<SegmentPosition> {
  delta?: number;
  gap?: number;
}

/**
 * One event can lead to two calls, since the sequence gate and the position gate each report their
 * own verdict.
 */
export interface GateCallbacks {
  onApplied?(kind: string, info: GateInfo): void;
  onSkipped?(kind: string, info: GateInfo): void;
}

/** The cursor's questions, each of which reports its answer. */
export class Gates {
  constructor(
    private readonly cursor: StreamCursor,
    private readonly callbacks: GateCallbacks = {},
  ) {}

  /**
   * An event without both numbers passes unreported and leaves the cursor untouched, so it is
   * judged by its position alone.
   */
  passesSequence(kind: string, { epochId, sequence }: Partial<EventNumber>): boolean {
    if (typeof epochId !== "string" || typeof sequence !== "number") return true;
    const verdict = this.cursor.shouldApplySequence(epochId, sequence);
    return this.report(kind, verdict, { epochId, sequence });
  }

  /**
   * The sequence goes first: a repeated event is refused there, before its position is looked at
   * or recorded.
   */
  passesOrder(kind: OrderKind, data: SegmentPosition & Partial<EventNumber>): boolean {
    if (!this.passesSequence(kind, data)) return false;
    const { messageId, order } = data;
    const verdict = this.cursor.shouldApplyOrder(messageId, order, kind);
    return this.report(kind, verdict, { messageId, order });
  }

  passesDelta(kind: string, data: DeltaPosition & Partial<EventNumber>): boolean {
    if (!this.passesSequence(kind, data)) return false;
    const { messageId, order, deltaIndex } = data;
    const verdict = this.cursor.shouldApplyDelta(messageId, order, deltaIndex);
    return this.report(kind, verdict, { messageId, order, delta: deltaIndex });
  }

  /**
   * A skipped event with gap 0 was seen before; a higher gap says how many are missing in front of
   * it.
   */
  private report(kind: string, { apply, gap }: GateVerdict, info: GateInfo): boolean {
    if (apply) this.callbacks.onApplied?.(kind, info);
    else this.callbacks.onSkipped?.(kind, { ...info, gap });
    return apply;
  }
}

/**
 * Fields of a tool result that do not belong in its `meta`. `toolResultMeta` moves whatever is not
 * listed here into `meta`, so a new field with a place of its own in the event must be added.
 */
const TOOL_RESULT_FIELDS = new Set([
  "toolUseId",
  "name",
  "status",
  "content",
  "files",
  "browserUrl",
  "row",
  "items",
  "total",
  "messageId",
  "order",
]);

/**
 * What an event of the service changes in the reply; null for one that was seen, comes too early or
 * cannot be read. A broken piece of text does not use up its number, so it is asked for again.
 */
export function decodeStreamEvent(wire: ChatStreamEvent, gates: Gates): ThreadEvent | null {
  const { event, data } = wire;
  switch (event) {
    case "text":
    case "thinking": {
      const { messageId, order, deltaIndex, content } = data;
      if (!hasTextAt(data) || typeof deltaIndex !== "number") {
        return { type: "stream_error", content: "Invalid stream delta envelope" };
      }
      // `passesDelta` wants the index right after the last one, so a piece that comes too early is
      // dropped here and text is never joined across a hole.
      if (!gates.passesDelta(event, data)) return null;
      const type = event === "text" ? "text_delta" : "thinking_delta";
      return { type, messageId, order, deltaIndex, content };
    }
    case "summary": {
      if (!hasTextAt(data)) return { type: "stream_error", content: "Invalid summary envelope" };
      const { messageId, order, content } = data;
      return gates.passesOrder(event, data) ? { type: event, messageId, order, content } : null;
    }
    case "thinking_done": {
      if (!gates.passesOrder(event, data)) return null;
      // The end time is this machine's clock at the moment of decoding; it is not read from the
      // event.
      return { type: event, messageId: data.messageId, order: data.order, completedAt: Date.now() };
    }
    case "segment": {
      // The id is accepted in both spellings. The gate gets the one that was found, because the
      // position's key is built from it.
      const messageId = data.messageId ?? (data as { message_id?: string }).message_id;
      if (!messageId || !gates.passesOrder("segment_snapshot", { ...data, messageId })) return null;
      // The gate has already recorded the position here, so a segment that yields nothing still
      // counts as seen.
      const segment = attempt(() => segmentFromRow(data));
      if (!segment) return null;
      const { id: segmentId, order } = data;
      return { type: "segment_snapshot", messageId, segmentId, order, segment };
    }
    case "segment_start": {
      if (!gates.passesOrder(event, data)) return null;
      const { messageId, segmentId, order, type: segmentType, spaceId } = data;
      return { type: "segment_started", messageId, segmentId, order, segmentType, spaceId };
    }
    case "tool_call_start": {
      if (!gates.passesOrder(event, data)) return null;
      const { messageId, order, id: toolUseId, name, meta } = data;
      return { type: "tool_started", messageId, order, toolUseId, name, meta };
    }
    case "tool_input_delta": {
      // The type check stands left of the gate so that a delta without text returns before the
      // cursor moves.
      if (typeof data.delta !== "string" || !gates.passesDelta(event, data)) return null;
      const { messageId, order, deltaIndex, id: toolUseId, delta } = data;
      return { type: event, messageId, order, deltaIndex, toolUseId, delta };
    }
    case "tool_call": {
      if (!gates.passesOrder(event, data)) return null;
      const { messageId, order, id: toolUseId, name, input } = data;
      return { type: "tool_call_committed", messageId, order, toolUseId, name, input };
    }
    case "tool_call_update": {
      const { messageId, order, toolUseId, name, meta } = data;
      // No gate is asked, so several updates for one call all get through, and the cursor stays
      // where it is.
      if (!toolUseId || !isRecord(meta)) return null;
      return { type: "tool_meta_updated", messageId, order, toolUseId, name, meta };
    }
    case "tool_result": {
      if (!gates.passesOrder(event, data)) return null;
      const { messageId, order, toolUseId, name, status, content, row, items, total, files } = data;
      const output = { content, row, items, total, files, meta: toolResultMeta({ ...data }) };
      return { type: event, messageId, order, toolUseId, name, status, ...output };
    }
    // If 7 was the last sequence read, an unknown event 8 still moves the cursor to 8. Without
    // that call, event 9 would be refused with a gap of 1.
    default:
      // An event of a newer service must not look like a hole.
      gates.passesSequence(event, data as Partial<EventNumber>);
      return null;
  }
}

/**
 * Checks at run time what the types merely promise. An empty `content` is valid; a missing one is
 * not.
 */
function hasTextAt({ messageId, order, content }: SegmentPosition & { content: string }): boolean {
  return typeof messageId === "string" && typeof order === "number" && typeof content === "string";
}

/**
 * Gives undefined instead of an empty object when nothing is left over. For example, `{ toolUseId:
 * "t", status: "success", elapsed: 3 }` becomes `{ elapsed: 3 }`, and a field that is present but
 * undefined does not count.
 */
export function toolResultMeta(payload: JsonRecord): ToolCallMeta | undefined {
  const further = Object.entries(payload).filter(
    ([key, value]) => !TOOL_RESULT_FIELDS.has(key) && value !== undefined,
  );
  return further.length > 0 ? Object.fromEntries(further) : undefined;
}
