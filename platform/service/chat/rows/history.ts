/*
 * Makes up a past for a thread: pairs of a question and an answer, each message with one text
 * segment. All rows are gathered in two lists first and inserted in bulk, and the thread's bounds
 * and last message are brought up to date after that. Numbers are asked for once, and the loop
 * counts on from there.
 */
import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { ChatRows } from "./chat-rows.ts";
import type { UserMessage } from "./message-rows.ts";

const turnEveryMs = 60_000;

/** Writes finished turns behind those of a message's thread, the last one at `now`. */
export function writeHistory(rows: ChatRows, after: UserMessage, turns: number, now: number): void {
  const { threadId, spaceId, userId, modelId } = after;
  const first = rows.messages.nextNumbers(threadId);
  const sender_agent_id = rows.threads.read(threadId)?.agent_id ?? null;
  const messages: SqlRow[] = [];
  const segments: SqlRow[] = [];

  for (let index = 0; index < turns; index++) {
    // Counts back from the end: with three turns the times are `now` less 120,000 ms, less 60,000
    // ms, and `now`.
    const time = now - (turns - 1 - index) * turnEveryMs;
    const shared = {
      thread_id: threadId,
      space_id: spaceId,
      user_id: userId,
      turn_order: first.turn_order + index,
      created_at: time,
    };
    const add = (text: string, values: SqlRow) => {
      const id = randomUUID();
      // Read before the push, so messages count up without a gap: the first question adds 0, its
      // answer 1.
      const global_message_order = first.global_message_order + messages.length;
      messages.push({ ...shared, id, global_message_order, model_id: modelId, ...values });
      const segment = { type: "text", content: JSON.stringify({ text }), order: 0, is_recent: 1 };
      segments.push({ ...shared, ...segment, id: randomUUID(), message_id: id });
      return id;
    };
    // The question goes first, since the answer needs its id to reply to.
    const questionId = add(`question ${index + 1}`, { role: "user", seen_at: time });
    add(`answer ${index + 1}`, {
      role: "assistant",
      sender_agent_id,
      reply_to_message_id: questionId,
      segment_count: 1,
      duration_ms: 0,
      finished_at: time,
      turn_outcome: "completed",
    });
  }

  rows.synced.insertAll("messages", messages);
  rows.synced.insertAll("segments", segments);
  rows.threads.updateBounds(threadId);
  rows.threads.noteLastMessage(threadId, "assistant", `answer ${turns}`);
}
