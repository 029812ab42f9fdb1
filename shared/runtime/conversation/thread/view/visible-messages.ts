import { compareMessageOrder } from "../../../../sync/message-order.ts";
import { overlaySegments } from "../records/merge-segments.ts";
import type { ThreadMessage } from "../records/messages.ts";

/** The id of the live reply until the service has named it. */
export const STREAMING_MESSAGE_ID = "streaming";

export function replyTargetOf(row: ThreadMessage): string | undefined {
  return row.reply_to_message_id || row.handoffAfterUserMessageId;
}

export function isReply(row: ThreadMessage): boolean {
  return row.role === "assistant";
}

export function isOrdered(row: ThreadMessage): boolean {
  return typeof row.global_message_order === "number";
}

/** All messages but the live reply. */
export interface SettledMessages {
  list: readonly ThreadMessage[];
  /** The rows whose place the service has fixed. */
  anchoredIds: ReadonlySet<string>;
}

/** The anchored rows by turn, then the others by age; a reply without a place follows its message. */
export function settleMessages(
  canonicalRows: readonly ThreadMessage[],
  pendingRows: readonly ThreadMessage[],
): SettledMessages {
  const base = canonicalRows.filter((row) => !isReply(row) || row.segments.length > 0);
  const baseIds = idsOf(base);
  const orderedIds = idsOf(base.filter(isOrdered));
  const anchored = base.filter((row) => isAnchored(row, orderedIds)).sort(byTurn);
  const anchoredIds = idsOf(anchored);
  const floating = [
    ...base.filter(({ id }) => !anchoredIds.has(id)),
    ...pendingRows.filter(({ id }) => !baseIds.has(id)),
  ].sort(byAge);

  const replies = new Map<string | undefined, ThreadMessage[]>();
  for (const reply of floating.filter(isReply)) {
    const target = replyTargetOf(reply);
    replies.set(target, [...(replies.get(target) ?? []), reply]);
  }
  const placed = [...anchored, ...floating.filter((row) => !isReply(row))];
  const list = placed.flatMap((row) =>
    isReply(row) ? [row] : [row, ...(replies.get(row.id) ?? [])],
  );
  if (list.length > 0) list.push(...(replies.get(undefined) ?? []));
  for (const reply of anchored.filter(isReply)) list.push(...(replies.get(reply.id) ?? []));
  return { list, anchoredIds };
}

function idsOf(rows: readonly ThreadMessage[]): Set<string> {
  return new Set(rows.map(({ id }) => id));
}

function isAnchored(row: ThreadMessage, orderedIds: ReadonlySet<string>): boolean {
  if (!isOrdered(row) || !isReply(row)) return isOrdered(row);
  const target = replyTargetOf(row);
  return target ? orderedIds.has(target) : orderedIds.size > 1;
}

function byTurn(a: ThreadMessage, b: ThreadMessage): number {
  const hasTurns = typeof a.turn_order === "number" && typeof b.turn_order === "number";
  return (hasTurns && Number(a.turn_order) - Number(b.turn_order)) || compareMessageOrder(a, b);
}

function byAge(a: ThreadMessage, b: ThreadMessage): number {
  return compareMessageOrder(
    { id: a.id, created_at: a.created_at },
    { id: b.id, created_at: b.created_at },
  );
}

/** Where the live reply stands among the settled messages. */
export type LivePlace =
  /** In place of a saved row, on which it is laid. */
  | { kind: "over"; index: number; saved: ThreadMessage }
  | { kind: "before"; index: number }
  /** Likewise, but without its id, which belongs to an earlier answer. */
  | { kind: "unnamed"; index: number };

/** Null when the message that the reply answers is not shown. */
export function placeLiveTurn(
  { list, anchoredIds }: SettledMessages,
  liveId: string,
  userMessageId: string | null,
): LivePlace | null {
  const userIndex = list.findLastIndex(({ id }) => id === userMessageId);
  const afterReplies = () => {
    let index = userIndex + 1;
    while (list[index] && replyTargetOf(list[index] as ThreadMessage) === userMessageId) index++;
    return index;
  };

  const twinIndex = list.findLastIndex(({ id }) => id === liveId);
  const twin = list[twinIndex];
  if (twin) {
    const answersAnother =
      userMessageId && (replyTargetOf(twin) ?? userMessageId) !== userMessageId;
    if (!answersAnother || !anchoredIds.has(liveId)) {
      return { kind: "over", index: twinIndex, saved: twin };
    }
    return userIndex < 0 ? null : { kind: "unnamed", index: afterReplies() };
  }
  if (userIndex < 0) return null;

  const index = list.findIndex(
    (row, position) =>
      position > userIndex &&
      isReply(row) &&
      (replyTargetOf(row) ?? userMessageId) === userMessageId &&
      // The words of an earlier try, which has failed, must not mix with those of this one.
      (liveId === STREAMING_MESSAGE_ID || !row.turn_outcome),
  );
  const saved = list[index];
  return saved ? { kind: "over", index, saved } : { kind: "before", index: afterReplies() };
}

/** The live reply as it shows at its place. */
export function liveMessageAt(
  place: LivePlace,
  live: ThreadMessage,
  userMessageId: string | null,
): ThreadMessage {
  if (place.kind === "before") return live;
  if (place.kind === "unnamed") {
    return {
      ...live,
      id: STREAMING_MESSAGE_ID,
      reply_to_message_id: userMessageId,
      global_message_order: null,
    };
  }
  const { saved } = place;
  return {
    ...live,
    id: live.id === STREAMING_MESSAGE_ID ? saved.id : live.id,
    global_message_order: saved.global_message_order ?? live.global_message_order,
    created_at: saved.created_at,
    reply_to_message_id: saved.reply_to_message_id ?? live.reply_to_message_id,
    segments: overlaySegments(saved.segments, live.segments),
  };
}
