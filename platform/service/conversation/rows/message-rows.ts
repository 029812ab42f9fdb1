import { randomUUID } from "node:crypto";
import { z } from "zod";
import { deriveSegmentId } from "#shared/sync/segment-id.ts";
import type {
  ChatConfig,
  ChatFileRef,
  PostingAutomation,
  SeenMessages,
  StoredTextContent,
  StreamRequestBody,
} from "#shared/types/chat.ts";
import { asSeen } from "../../ai-safety/in-plain-sight.ts";
import { scriptsModel } from "../../models/played-models.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { postingAutomation } from "../../sync/synced-tables.ts";
import { fileRefs, seenMessages } from "../routes/requests.ts";
import type { OwnedThread } from "./thread-rows.ts";

/** A message that a turn can answer. */
export interface UserMessage extends OwnedThread {
  id: string;
  /** Its `global_message_order`. */
  order: number;
  turnOrder: number;
  createdAt: number;
  text: string;
  files: ChatFileRef[];
  /** The model that is said to answer it, as far as is known by then. */
  readonly modelId: string;
  effort: string | null;
  seenMessages?: SeenMessages;
  /** Has posted it, with the prompt that its user has once written. */
  automation?: PostingAutomation;
  /** Neither an agent has written it, nor an automation posted it. */
  isOwn: boolean;
  /** An agent has, in another conversation of the user. */
  isOfAgent: boolean;
  /** Neither is a file of it still on its way, nor has its sending failed. */
  isReady: boolean;
  /** The service has written it, for something that the agent wanted to hear of. */
  isNotice: boolean;
}

/** Who has posted a message in the name of its user, if not the user. */
export interface Sender {
  senderAgentId?: string | null;
  automation?: PostingAutomation;
}

/** The tables whose rows go with their message. */
export const partsOfMessage = [
  "segments",
  "tool_calls",
  "files",
  "turn_changes",
  "turn_change_paths",
] as const;

const chosenEffort = z.object({ effort: z.string().nullish() });
const writtenConfig = z.object({
  seenMessages: seenMessages.optional().catch(undefined),
  automation: z
    .object({
      id: z.string(),
      name: z.string(),
      dueAt: z.number(),
      isQuiet: z.boolean().optional(),
    })
    .optional()
    .catch(undefined),
});
const textContent = z.object({ text: z.string() });

/** For a message. */
const isOwnWord = `${postingAutomation} IS NULL`;

/** For a message "m": who has written it, as agents are told. */
export const authorOfMessage =
  "iif(m.role = 'user' AND m.sender_agent_id IS NOT NULL, 'agent', m.role)";

/** The same with its text. An answer may repeat a page with lines that look like the beginning of another message. */
export function toldMessage(author: unknown, time: string, text: unknown): string {
  return `${author}, ${time}: ${String(text).replace(/\n(?=.)/g, "\n  ")}`;
}

export function noSuchMessage(): Refusal {
  return new Refusal(404, "There is no such message.");
}

/** The messages of threads: their numbers, and those of users. */
export class MessageRows {
  constructor(private readonly parts: ServiceParts) {}

  /** Null also for one that lies in no thread of its sender. */
  userMessage(id: string): UserMessage | null {
    const row = this.parts.rows.read("messages", id);
    const isNotice = row?.role === "system" && this.beginsTurn(id);
    const isAsked = row?.role === "user" || isNotice;
    const thread = isAsked ? this.parts.rows.read("threads", row.thread_id) : null;
    if (!row || !thread?.space_id || !thread.user_id) return null;
    if (thread.user_id !== row.user_id || row.turn_order === null) return null;
    const answeringModel = () => this.answeringModel(row.model_id ?? thread.model_id);
    const written = parsed(writtenConfig, row.config);
    return {
      id,
      threadId: thread.id,
      spaceId: thread.space_id,
      userId: thread.user_id,
      order: Number(row.global_message_order),
      turnOrder: row.turn_order,
      createdAt: Number(row.created_at),
      text: asSeen(this.textOf(id)),
      files: parsed(fileRefs, row.files) ?? [],
      get modelId() {
        return answeringModel();
      },
      effort: parsed(chosenEffort, row.config)?.effort ?? null,
      ...written,
      isOwn: row.role === "user" && !row.sender_agent_id && !written?.automation,
      isOfAgent: row.role === "user" && Boolean(row.sender_agent_id),
      isReady: !row.send_status || row.send_status === "ready",
      isNotice,
    };
  }

  /** What was written in a message, or a reply, of this thread. Null for any other. */
  textIn({ threadId }: OwnedThread, id: string): string | null {
    const isThere = this.parts.rows.read("messages", id)?.thread_id === threadId;
    return isThere ? asSeen(this.textOf(id)) : null;
  }

  /** A user message that a request names. Null when there is none; one of another thread is refused. */
  namedIn({ threadId }: OwnedThread, id: string): UserMessage | null {
    if (!this.parts.rows.read("messages", id)) return null;
    const message = this.userMessage(id);
    if (message?.threadId !== threadId) throw noSuchMessage();
    return message;
  }

  replyTo({ id, threadId, turnOrder }: UserMessage): { id: string; outcome: unknown } | null {
    const [reply] = this.parts.database.all(
      `SELECT id, turn_outcome FROM messages
       WHERE thread_id = ? AND turn_order = ? AND reply_to_message_id = ?`,
      [threadId, turnOrder, id],
    );
    return reply ? { id: reply.id as string, outcome: reply.turn_outcome } : null;
  }

  /** The user message whose turn this one has taken over. */
  olderInTurn({ threadId, turnOrder, order }: UserMessage): UserMessage | null {
    const [older] = this.parts.database.all(
      `SELECT id FROM messages
       WHERE thread_id = ? AND turn_order = ? AND role = 'user' AND +global_message_order < ?`,
      [threadId, turnOrder, order],
    );
    return older ? this.userMessage(older.id as string) : null;
  }

  /** The first request of a thread, or what its user has written last. No prompt of an automation is either. */
  firstAsked(threadId: string): UserMessage | null {
    return this.askedAtEnd(threadId, "ASC");
  }

  newestAsked(threadId: string): UserMessage | null {
    return this.askedAtEnd(threadId, "DESC");
  }

  /** Of whatever came last into a thread. */
  newestRole(threadId: string): unknown {
    const sql = `SELECT role FROM messages WHERE thread_id = ?
      ORDER BY global_message_order DESC LIMIT 1`;
    return this.parts.database.all(sql, [threadId])[0]?.role;
  }

  /** Whether its user has written something between these turns. */
  hasOwnWords(threadId: string, before: number, behind: number): boolean {
    const found = this.parts.database.all(
      `SELECT 1 FROM messages WHERE thread_id = ? AND turn_order > ? AND turn_order < ?
         AND role = 'user' AND ${isOwnWord} LIMIT 1`,
      [threadId, before, behind],
    );
    return found.length > 0;
  }

  /** The messages of a turn and of all after it. */
  fromTurn(threadId: string, turnOrder: number): { id: string; role: string; order: number }[] {
    return this.parts.database.all(
      `SELECT id, role, global_message_order AS "order" FROM messages
       WHERE thread_id = ? AND turn_order >= ? ORDER BY turn_order`,
      [threadId, turnOrder],
    ) as { id: string; role: string; order: number }[];
  }

  /** What its user has written after that time, and the agent has begun on. */
  begunSince(threadId: string, time: number): { id: string; order: number }[] {
    return this.parts.database.all(
      `SELECT id, global_message_order AS "order" FROM messages
       WHERE thread_id = ? AND role = 'user' AND sender_agent_id IS NULL
         AND created_at > ? AND seen_at IS NOT NULL AND ${isOwnWord}`,
      [threadId, time],
    ) as { id: string; order: number }[];
  }

  allOf(threadId: string): string[] {
    const sql = "SELECT id FROM messages WHERE thread_id = ?";
    return this.parts.database.all(sql, [threadId]).map(({ id }) => id as string);
  }

  /** The numbers of the message that opens the next turn of a thread. */
  nextNumbers(threadId: string): { global_message_order: number; turn_order: number } {
    const highest = (column: string) =>
      `coalesce((SELECT max(${column}) FROM messages WHERE thread_id = ?1), 0) + 1 AS ${column}`;
    const sql = `SELECT ${highest("global_message_order")}, ${highest("turn_order")}`;
    return this.parts.database.all(sql, [threadId])[0] as ReturnType<MessageRows["nextNumbers"]>;
  }

  /** Writes what a post says and sync has not brought yet. With a sender an agent has written it. */
  storePosted(
    thread: OwnedThread,
    id: string,
    post: StreamRequestBody,
    { automation, senderAgentId = null }: Sender = {},
  ): void {
    const { clock, rows } = this.parts;
    const owner = { thread_id: thread.threadId, space_id: thread.spaceId, user_id: thread.userId };
    const files = post.files?.length ? JSON.stringify(post.files) : null;
    const stored = rows.read("messages", id);
    const numbers = stored ?? this.nextNumbers(thread.threadId);
    if (!stored) {
      rows.write("messages", id, {
        ...owner,
        ...numbers,
        role: "user",
        sender_agent_id: senderAgentId,
        model_id: post.modelId ?? null,
        config: JSON.stringify({ ...configOf(post), automation }),
        files,
        agent_context_snapshot: JSON.stringify(post.agentContextSnapshot) ?? null,
        sender_computer_id: post.deviceComputerId ?? null,
        created_at: post.writtenAt ?? clock.now(),
      });
    } else if (files && files !== stored.files && stored.seen_at === null) {
      rows.write("messages", id, { files });
    }

    if (!post.content || this.textOf(id)) return;
    const segmentId = deriveSegmentId(id, 0);
    // The sender chooses the id, and with it could choose the segment of somebody else.
    if (rows.read("segments", segmentId)) throw new Refusal(400, "This message id can't be used.");
    rows.write("segments", segmentId, {
      ...owner,
      message_id: id,
      type: "text",
      content: JSON.stringify({ text: post.content }),
      order: 0,
      turn_order: numbers.turn_order ?? null,
      is_recent: 1,
      created_at: clock.now(),
    });
  }

  /** A system message at the end of a turn, or behind all of them. Answers its id. */
  addNotice(
    { threadId, spaceId, userId, turnOrder }: OwnedThread & { turnOrder?: number },
    content: StoredTextContent,
  ): string {
    const { clock, rows } = this.parts;
    const id = randomUUID();
    const numbers = this.nextNumbers(threadId);
    const shared = {
      thread_id: threadId,
      space_id: spaceId,
      user_id: userId,
      turn_order: turnOrder ?? numbers.turn_order,
      created_at: clock.now(),
    };
    rows.write("messages", id, { ...numbers, ...shared, role: "system", segment_count: 1 });
    rows.write("segments", randomUUID(), {
      ...shared,
      message_id: id,
      type: "text",
      content: JSON.stringify(content),
      order: 0,
      is_recent: 1,
    });
    return id;
  }

  markSeen(id: string): void {
    this.parts.rows.write("messages", id, { seen_at: this.parts.clock.now() });
  }

  moveToTurn(id: string, turnOrder: number): void {
    const { rows } = this.parts;
    if (rows.read("messages", id)?.turn_order === turnOrder) return;
    rows.write("messages", id, { turn_order: turnOrder });
    for (const segmentId of this.idsOfParts("segments", [id])) {
      rows.write("segments", segmentId, { turn_order: turnOrder });
    }
  }

  delete(ids: string[]): void {
    const { database, rows } = this.parts;
    // With them goes what the agent has read there.
    database.run(
      `DELETE FROM known_texts WHERE thread_id IN
         (SELECT thread_id FROM messages WHERE id IN (SELECT value FROM json_each(?)))`,
      [JSON.stringify(ids)],
    );
    for (const table of partsOfMessage) {
      for (const id of this.idsOfParts(table, ids)) rows.write(table, id, null);
    }
    for (const id of ids) rows.write("messages", id, null);
    for (const table of ["model_answers", "tool_results"]) {
      database.run(`DELETE FROM ${table} WHERE reply_id IN (SELECT value FROM json_each(?))`, [
        JSON.stringify(ids),
      ]);
    }
  }

  private askedAtEnd(threadId: string, direction: "ASC" | "DESC"): UserMessage | null {
    const [found] = this.parts.database.all(
      `SELECT id FROM messages WHERE thread_id = ? AND turn_order IS NOT NULL AND role = 'user' AND ${isOwnWord}
       ORDER BY turn_order ${direction} LIMIT 1`,
      [threadId],
    );
    return found ? this.userMessage(String(found.id)) : null;
  }

  /** Most system messages only tell the user something. */
  private beginsTurn(id: string): boolean {
    return this.parts.database.all("SELECT 1 FROM turns WHERE message_id = ?", [id]).length > 0;
  }

  private answeringModel(chosenId: string | null): string {
    return this.parts.models?.answering(chosenId) ?? scriptsModel;
  }

  private idsOfParts(table: (typeof partsOfMessage)[number], messageIds: string[]): string[] {
    const sql = `SELECT id FROM ${table} WHERE message_id IN (SELECT value FROM json_each(?))`;
    return this.parts.database.all(sql, [JSON.stringify(messageIds)]).map(({ id }) => id as string);
  }

  private textOf(messageId: string): string {
    // Anyone can upload a segment for a message that is not here yet.
    const segments = this.parts.database.all(
      `SELECT s.content FROM messages m JOIN segments s ON s.message_id = m.id
       WHERE m.id = ? AND +s.user_id = m.user_id AND +s.type = 'text' ORDER BY s."order"`,
      [messageId],
    );
    return segments.map(({ content }) => parsed(textContent, content)?.text ?? "").join("\n");
  }
}

function configOf(post: StreamRequestBody): ChatConfig {
  const autoModel = post.modelId === "auto";
  return {
    prompt: post.content ?? "",
    autoModel,
    modelId: autoModel ? null : (post.modelId ?? null),
    mode: post.mode ?? "work",
    effort: post.effort ?? null,
    costTier: post.costTier ?? null,
    files: post.files ?? [],
    notification: post.notification,
    seenMessages: post.seenMessages,
  };
}

/** Clients write these columns, so they may hold anything. */
function parsed<Value>(shape: z.ZodType<Value>, json: unknown): Value | undefined {
  try {
    return shape.parse(JSON.parse(String(json)));
  } catch {
    return undefined;
  }
}
