import type { TurnOutcome } from "#shared/types/chat.ts";
import type { ServiceParts } from "../../parts.ts";
import type { Reply, Segment } from "../turns/reply.ts";
import type { MessageRows, UserMessage } from "./message-rows.ts";

/** So many of a reply's newest segments come with its page; the others when they are asked for. */
const recentSegments = 80;

/** Saves replies, and keeps a draft of what has been streamed since. */
export class ReplyRows {
  constructor(
    private readonly parts: ServiceParts,
    private readonly messages: MessageRows,
  ) {}

  keepDraft(reply: Reply): void {
    for (const { id, order, type, content } of reply.changed) {
      this.parts.database.run("INSERT OR REPLACE INTO reply_drafts VALUES (?, ?, ?, ?, ?)", [
        reply.id,
        order,
        id,
        type,
        JSON.stringify(content),
      ]);
    }
  }

  dropDraft(replyId: string): void {
    this.parts.database.run("DELETE FROM reply_drafts WHERE reply_id = ?", [replyId]);
  }

  hasFailed(replyId: string): boolean {
    return this.parts.rows.read("messages", replyId)?.turn_outcome === "errored";
  }

  /** All that were saved, each with the message that it answers. */
  inThread(threadId: string): { id: string; askedId: string }[] {
    const sql = `SELECT id, reply_to_message_id AS askedId FROM messages
      WHERE thread_id = ? AND role = 'assistant'`;
    return this.parts.database.all(sql, [threadId]) as { id: string; askedId: string }[];
  }

  /** Whether the last one of a thread has ended before it was done. */
  wasStopped(threadId: string): boolean {
    const [last] = this.parts.database.all(
      `SELECT turn_outcome FROM messages WHERE thread_id = ? AND role = 'assistant'
       ORDER BY turn_order DESC LIMIT 1`,
      [threadId],
    );
    return last?.turn_outcome === "stopped";
  }

  newestUpTo(threadId: string, turnOrder: number): string | undefined {
    const [newest] = this.parts.database.all(
      `SELECT id FROM messages WHERE thread_id = ? AND turn_order <= ? AND role = 'assistant'
       ORDER BY turn_order DESC, global_message_order DESC LIMIT 1`,
      [threadId, turnOrder],
    );
    return newest?.id as string | undefined;
  }

  /** The saved segments, with the draft laid over them. */
  segmentsOf(replyId: string): Segment[] {
    const rows = this.parts.database.all(
      `SELECT id, "order", type, content FROM reply_drafts WHERE reply_id = ?1
       UNION ALL
       SELECT id, "order", type, content FROM segments
       WHERE message_id = ?1 AND "order" NOT IN (SELECT "order" FROM reply_drafts WHERE reply_id = ?1)
       ORDER BY "order"`,
      [replyId],
    );
    return rows.map((row) => ({ ...row, content: JSON.parse(row.content as string) }) as Segment);
  }

  /** Without an outcome the turn goes on. */
  save(asked: UserMessage, reply: Reply, startedAt: number, outcome: TurnOutcome | null): void {
    const { clock, rows } = this.parts;
    const now = clock.now();
    const shared = {
      thread_id: asked.threadId,
      space_id: asked.spaceId,
      user_id: asked.userId,
      turn_order: asked.turnOrder,
    };
    const saved = rows.read("messages", reply.id);
    const { global_message_order = null } = saved ?? this.messages.nextNumbers(asked.threadId);
    rows.write("messages", reply.id, {
      ...shared,
      global_message_order,
      role: "assistant",
      sender_agent_id: rows.read("threads", asked.threadId)?.agent_id ?? null,
      model_id: asked.modelId,
      reply_to_message_id: asked.id,
      segment_count: reply.segments.length,
      created_at: startedAt,
      duration_ms: outcome && now - startedAt,
      finished_at: outcome && now,
      turn_outcome: outcome,
    });

    // Only the last of the saved segments can have changed, but others may be recent no longer.
    const savedCount = saved?.segment_count ?? 0;
    const firstRecent = reply.segments.length - recentSegments;
    const aged = reply.segments.slice(
      Math.max(0, savedCount - recentSegments),
      Math.max(0, firstRecent),
    );
    const changed = reply.segments.slice(Math.max(0, savedCount - 1));
    for (const { id, order, type, content } of new Set([...aged, ...changed])) {
      rows.write("segments", id, {
        ...shared,
        message_id: reply.id,
        type,
        content: JSON.stringify(content),
        order,
        is_recent: Number(order >= firstRecent),
        ...(order >= savedCount && { created_at: now }),
      });
    }
    reply.noteSaved();
    this.dropDraft(reply.id);
  }
}
