/*
 * Brings message rows into the form that the transcript shows, and compares such messages by
 * content. `toLocalMessageRow` reads the JSON columns of a single row; `toThreadMessages` then
 * sorts the rows and decodes their segments. Because each reading builds new objects, identity
 * says nothing about a change, and `sameThreadMessage` and `sameThreadMessages` tell whether
 * anything really differs.
 */
import { isRecord, parseJson, parseRecord } from "../../../../json.ts";
import { compareMessageOrder } from "../../../../sync/message-order.ts";
import type {
  ChatConfig,
  ChatFileRef,
  JsonRecord,
  MessageRole,
  SendStatus,
} from "../../../../types/chat.ts";
import { isToolCall, type Segment, type SegmentRow, segmentFromRow } from "./segments.ts";

/** A message as the transcript shows it. Never changed in place. */
export interface ThreadMessage {
  id: string;
  role: MessageRole;
  created_at: number;
  segments: readonly Segment[];
  sender_agent_id?: string | null;
  /** Missing until the service has numbered the message. */
  global_message_order?: number | null;
  turn_order?: number | null;
  reply_to_message_id?: string | null;
  /** May be more than the segments that are loaded. */
  segment_count?: number | null;
  model_id?: string | null;
  config?: ChatConfig | null;
  files?: ChatFileRef[];
  agentContextSnapshot?: object | null;
  links?: JsonRecord[] | null;
  duration_ms?: number | null;
  /** Any outcome marks a finished turn. */
  turn_outcome?: string | null;
  finished_at?: number | null;
  seen_at?: number | null;
  send_status?: SendStatus | null;
  /** Read from the local copy of a live reply, not from the synced rows. */
  isLocalMessageCache?: boolean;
  /** A reply that has ended here, kept until its saved copy comes. */
  isLocalHandoff?: boolean;
  handoffAfterUserMessageId?: string;
}

/** A row of the message queries, with its JSON columns read. */
export type LocalMessageRow = ReturnType<typeof toLocalMessageRow>;

export function toLocalMessageRow(row: Record<string, unknown>) {
  // Turns a missing column into null, while 0 and an empty string stay. The type is only asserted,
  // not checked.
  const column = <Value>(name: string) => (row[name] ?? null) as Value | null;
  return {
    id: row.id as string,
    role: row.role as MessageRole,
    senderAgentId: column<string>("sender_agent_id"),
    globalMessageOrder: column<number>("global_message_order"),
    turnOrder: column<number>("turn_order"),
    replyToMessageId: column<string>("reply_to_message_id"),
    segmentCount: column<number>("segment_count"),
    createdAt: row.created_at as number,
    modelId: column<string>("model_id"),
    config: parseRecord(row.config) as ChatConfig | null,
    segments: parseJsonList<SegmentRow>(row._segments),
    files: parseJsonList<ChatFileRef>(row.files),
    agentContextSnapshot: parseRecord(row.agent_context_snapshot) as object | null,
    links: parseJsonList<JsonRecord>(row.links),
    durationMs: column<number>("duration_ms"),
    turnOutcome: column<string>("turn_outcome"),
    finishedAt: column<number>("finished_at"),
    seenAt: column<number>("seen_at"),
    sendStatus: column<SendStatus>("send_status"),
    isLocalMessageCache: row._is_local_message_cache === 1 || row._is_local_message_cache === true,
  };
}

function parseJsonList<Item>(value: unknown): Item[] | undefined {
  // Takes a list or its JSON text. Whatever is not a list gives undefined, which callers treat
  // like an empty one.
  const list: unknown = typeof value === "string" ? parseJson(value) : value;
  // Null entries have to go here, since `readSegments` reads `order` from each entry while
  // sorting, outside its try block.
  return Array.isArray(list) ? list.filter(Boolean) : undefined;
}

export function toThreadMessages(rows: readonly LocalMessageRow[]): ThreadMessage[] {
  // Sorts a copy, so the caller's rows keep their order. An empty `files` list is left out,
  // because the comparison below would tell `[]` from a missing list.
  return rows.toSorted(compareMessageOrder).map((row) => ({
    id: row.id,
    role: row.role,
    sender_agent_id: row.senderAgentId,
    global_message_order: row.globalMessageOrder,
    turn_order: row.turnOrder,
    reply_to_message_id: row.replyToMessageId,
    segment_count: row.segmentCount,
    created_at: row.createdAt,
    model_id: row.modelId,
    config: row.config,
    segments: readSegments(row.segments ?? []),
    ...(row.files?.length ? { files: row.files } : {}),
    agentContextSnapshot: row.agentContextSnapshot,
    links: row.links ?? null,
    duration_ms: row.durationMs,
    turn_outcome: row.turnOutcome,
    finished_at: row.finishedAt,
    seen_at: row.seenAt,
    send_status: row.sendStatus,
    isLocalMessageCache: row.isLocalMessageCache,
  }));
}

/** One segment that cannot be read must not cost the thread. */
function readSegments(rows: readonly SegmentRow[]): Segment[] {
  // Rows may come in any order; the copy is sorted so that texts and calls stand as they were
  // numbered.
  return rows
    .toSorted((a, b) => a.order - b.order)
    .flatMap((row) => {
      // The try block is inside the callback for one row, so an error drops that row and the
      // others go on.
      try {
        const segment = segmentFromRow(row);
        // A text without content has nothing to show. A tool call is kept even when its stored
        // content is nearly empty.
        return isToolCall(segment) || segment.content ? [segment] : [];
      } catch (error) {
        console.warn(`[thread] segment ${row.id} left out:`, error);
        return [];
      }
    });
}

/**
 * Fields compared with `===`. Each field of `ThreadMessage` except `segments` must be in one of
 * these three lists; a change in an unlisted field would go unnoticed.
 */
const plainFields = [
  "id",
  "role",
  "created_at",
  "sender_agent_id",
  "global_message_order",
  "turn_order",
  "reply_to_message_id",
  "segment_count",
  "model_id",
  "duration_ms",
  "turn_outcome",
  "finished_at",
  "seen_at",
  "send_status",
  "handoffAfterUserMessageId",
] as const;
/**
 * For these, missing and false mean the same, so they are compared by truth.
 */
const flagFields = ["isLocalMessageCache", "isLocalHandoff"] as const;
/**
 * Parsed values are new objects after each reading, so they are compared by content.
 */
const jsonFields = ["config", "files", "agentContextSnapshot", "links"] as const;

/**
 * Null and undefined count as equal, since a message may carry an explicit null where another
 * lacks the field. The cheap comparisons run first, and the segments, which may hold long texts,
 * come last.
 */
export function sameThreadMessage(a: ThreadMessage, b: ThreadMessage): boolean {
  if (a === b) return true;
  return (
    plainFields.every((field) => (a[field] ?? null) === (b[field] ?? null)) &&
    flagFields.every((field) => !a[field] === !b[field]) &&
    jsonFields.every((field) => sameJson(a[field] ?? null, b[field] ?? null)) &&
    a.segments.length === b.segments.length &&
    a.segments.every((segment, index) => sameJson(segment, b.segments[index]))
  );
}

/**
 * Compares position by position, so the same messages in another order are not the same.
 */
export function sameThreadMessages(
  a: readonly ThreadMessage[],
  b: readonly ThreadMessage[],
): boolean {
  return (
    a.length === b.length &&
    a.every((message, index) => sameThreadMessage(message, b[index] as ThreadMessage))
  );
}

/** Whether their JSON texts would be the same, in whichever order the fields stand. */
function sameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameJson(item, b[index]));
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  // The first pass compares every field of `a`, so the second only looks for fields that `b` has
  // in addition. An undefined field counts as missing, as in JSON: `{ x: 1, y: undefined }` equals
  // `{ x: 1 }`.
  return (
    Object.keys(a).every((field) => sameJson(a[field], b[field])) &&
    Object.keys(b).every((field) => field in a || b[field] === undefined)
  );
}

/** What a message says, without its thoughts and calls. */
export function plainTextOf({ segments }: ThreadMessage): string {
  // The texts are joined without a separator, so text on both sides of a tool call runs together
  // directly.
  return segments.map((segment) => (segment.type === "text" ? segment.content : "")).join("");
}
