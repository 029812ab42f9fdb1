import { isStarter } from "../records/last-turn.ts";
import { mergeSegments, segmentKey } from "../records/merge-segments.ts";
import type { ThreadMessage } from "../records/messages.ts";
import {
  isActiveToolCall,
  isToolCall,
  type Segment,
  type ToolCallSegment,
} from "../records/segments.ts";
import { isOrdered, isReply } from "./visible-messages.ts";

export function handoffTargetOf(row: ThreadMessage): string | undefined {
  return row.handoffAfterUserMessageId || row.reply_to_message_id || undefined;
}

export function asHandoff(row: ThreadMessage, target: string | null | undefined): ThreadMessage {
  if (!target) return row;
  return {
    ...row,
    isLocalHandoff: true,
    handoffAfterUserMessageId: target,
    reply_to_message_id: target,
  };
}

/** The same row when none of its calls changes. */
export function withToolCalls(
  row: ThreadMessage,
  change: (call: ToolCallSegment) => ToolCallSegment,
): ThreadMessage {
  const segments = row.segments.map((segment) => (isToolCall(segment) ? change(segment) : segment));
  return segments.every((segment, index) => segment === row.segments[index])
    ? row
    : { ...row, segments };
}

/**
 * A reply that sync brings, with what only its previous form here knew. `liveTarget` is the message
 * that it answers, if it is the live reply.
 */
export function adoptReply(
  row: ThreadMessage,
  previous: ThreadMessage | undefined,
  liveTarget: string | null,
): ThreadMessage {
  const adopted = previous?.segments.length
    ? {
        ...row,
        segments: mergeSegments(row.segments, withoutOutdatedCalls(previous.segments, row)),
        global_message_order: row.global_message_order ?? previous.global_message_order,
      }
    : row;
  const target = row.reply_to_message_id || (previous && handoffTargetOf(previous));
  if (!isOrdered(adopted)) return asHandoff(adopted, target || liveTarget);
  const { isLocalHandoff: _, handoffAfterUserMessageId: __, ...saved } = adopted;
  return { ...saved, reply_to_message_id: target ?? null };
}

/** Of an open call the saved row knows best: it may have been answered on another device. */
function withoutOutdatedCalls(segments: readonly Segment[], saved: ThreadMessage): Segment[] {
  const savedKeys = new Set(saved.segments.map(segmentKey));
  return segments.filter(
    (segment) => !isActiveToolCall(segment) || !savedKeys.has(segmentKey(segment)),
  );
}

/** The row of a user message can come before its text does. */
export function adoptUserContent(
  row: ThreadMessage,
  earlierForms: readonly (ThreadMessage | undefined)[],
): ThreadMessage {
  if (row.role !== "user" || row.segments.length > 0) return row;
  const source = earlierForms.find((form) => form?.role === "user" && form.segments.length > 0);
  if (!source) return row;
  return { ...row, segments: source.segments, files: row.files?.length ? row.files : source.files };
}

/** The saved reply to a user message, for a live reply that has no id yet. */
export function findSavedReply(
  rows: readonly ThreadMessage[],
  userMessageId: string,
  isUserMessagePending: boolean,
): ThreadMessage | undefined {
  const userIndex = rows.findLastIndex((row) => row.id === userMessageId && isStarter(row));
  if (userIndex < 0) {
    if (!isUserMessagePending) return undefined;
    return rows.find((row) => isReply(row) && handoffTargetOf(row) === userMessageId);
  }
  const next = rows[userIndex + 1];
  const answersIt = next && (handoffTargetOf(next) ?? userMessageId) === userMessageId;
  return answersIt && isReply(next) ? next : undefined;
}

/** Whether the saved row shows all that the live reply does. */
export function compareSavedTurn(saved: ThreadMessage, live: ThreadMessage): boolean {
  if (saved.segments.length < live.segments.length) return false;
  const savedByKey = new Map(saved.segments.map((segment) => [segmentKey(segment), segment]));
  return live.segments.every((segment) => {
    const twin = savedByKey.get(segmentKey(segment));
    if (!twin) return false;
    if (!isToolCall(segment)) {
      return !segment.content || (!isToolCall(twin) && twin.content === segment.content);
    }
    return (
      isToolCall(twin) &&
      twin.status === segment.status &&
      (!segment.meta?.requiredAction || Boolean(twin.meta?.requiredAction))
    );
  });
}
