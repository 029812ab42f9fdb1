/*
 * Fills a thread with made-up turns that look finished, each with a numbered question and the
 * answer that the given step supplies. All messages and segments are first gathered in memory and
 * then inserted together, messages before their segments. Only then is the thread itself brought
 * up to date.
 */
import { randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import type { StoredSegmentContent } from "#shared/types/chat.ts";
import type { HistorySegment, HistoryStep } from "../agent/steps.ts";
import { callIdOfSegment } from "../turns/reply.ts";
import type { ChatRows } from "./chat-rows.ts";
import type { UserMessage } from "./message-rows.ts";

const turnEveryMs = 60_000;
/**
 * An answer of three segments is said to have taken (3 - 1) * 2,000, so 4 seconds, and one of a
 * single segment no time.
 */
const stepMs = 2_000;

/** Writes finished turns behind those of a message's thread, the last one at `now`. */
export function writeHistory(
  rows: ChatRows,
  after: UserMessage,
  { turns, answer }: HistoryStep,
  now: number,
): void {
  const { threadId, spaceId, userId, modelId } = after;
  // Read once and counted on from here. The new rows are not inserted before the end, so asking
  // again would give the same numbers.
  const first = rows.messages.nextNumbers(threadId);
  const sender_agent_id = rows.threads.read(threadId)?.agent_id ?? null;
  const messages: Partial<Row<"messages">>[] = [];
  const segments: Partial<Row<"segments">>[] = [];

  for (let index = 0; index < turns; index++) {
    // With three turns the times are two minutes before `now`, one minute before it, and `now`
    // itself.
    const time = now - (turns - 1 - index) * turnEveryMs;
    const shared = {
      thread_id: threadId,
      space_id: spaceId,
      user_id: userId,
      turn_order: first.turn_order + index,
      created_at: time,
    };
    const add = (parts: HistorySegment[], values: Partial<Row<"messages">>) => {
      const id = randomUUID();
      // Counts messages, while `turn_order` counts turns. If the next numbers are 5 and 3, the
      // first question and answer get 5 and 6 in turn 3, the next two 7 and 8 in turn 4.
      const global_message_order = first.global_message_order + messages.length;
      messages.push({ ...shared, id, global_message_order, model_id: modelId, ...values });
      for (const [order, part] of parts.entries()) {
        // Needed before the content is made, because the id of a tool call is derived from that of
        // its segment.
        const segmentId = randomUUID();
        const content = JSON.stringify(contentOf(part, segmentId));
        const segment = { id: segmentId, message_id: id, type: part.type, content, order };
        segments.push({ ...shared, ...segment, is_recent: 1 });
      }
      return id;
    };
    const questionId = add([{ type: "text", text: `question ${index + 1}` }], {
      role: "user",
      seen_at: time,
    });
    const reply = answer(index + 1);
    add(reply, {
      role: "assistant",
      sender_agent_id,
      reply_to_message_id: questionId,
      segment_count: reply.length,
      duration_ms: (reply.length - 1) * stepMs,
      finished_at: time,
      turn_outcome: "completed",
    });
  }

  rows.synced.insertAll("messages", messages);
  rows.synced.insertAll("segments", segments);
  rows.threads.updateBounds(threadId);
  rows.threads.noteLastMessage(threadId, "assistant", `answer ${turns}`);
}

function contentOf(part: HistorySegment, segmentId: string): StoredSegmentContent {
  if (part.type !== "tool_call") return { text: part.text };
  const { name, input, result } = part;
  return { toolCallId: callIdOfSegment(segmentId), name, input, result, status: "success" };
}
