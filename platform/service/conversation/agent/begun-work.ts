import { flatInput } from "../../ai-safety/call-fields.ts";
import type { OwnedThread } from "../rows/thread-rows.ts";
import type { Segment, ToolCall } from "../turns/reply.ts";
import type { SurroundingParts } from "./surroundings.ts";

/**
 * Ends what the calls of a reply have begun, and told of: commands, and conversations of their own. What a command has
 * left behind "&" goes on, and so does what the user has asked there.
 *
 * @param stopped is the call that was under way.
 */
export function endBegunWork(
  parts: SurroundingParts,
  user: OwnedThread,
  segments: readonly Segment[],
  stopped: ToolCall | null = null,
): void {
  const { agentTerminals } = parts.service;
  const calls = segments.flatMap((one) => (one.type === "tool_call" ? [one.content] : []));
  for (const { meta = {} } of calls) {
    const { terminalSessionId, childThreadId } = meta;
    if (typeof terminalSessionId === "string") {
      void agentTerminals.endCommand(user, terminalSessionId);
      endSubscriptions(parts, user, terminalSessionId);
    }
    if (typeof childThreadId === "string") {
      endThread(parts, user, childThreadId);
      endSubscriptions(parts, user, childThreadId);
    }
  }
  // In a shell that stays, only what the turn waits for is sure to be its own.
  const sessionId = stopped && flatInput(stopped.content.input).sessionId;
  if (sessionId && calls.some(({ meta }) => meta?.typedIn === sessionId)) {
    agentTerminals.interrupt(user, String(sessionId));
  }
}

function endThread(parts: SurroundingParts, user: OwnedThread, threadId: string) {
  const { messages, replies, threads } = parts.rows;
  if (threads.read(threadId)?.user_id !== user.userId) return;
  parts.endTurns((message) => message.threadId === threadId && !message.isOwn);
  // Its turns that are over may have left something, too.
  for (const { id, askedId } of replies.inThread(threadId)) {
    const isOwn = messages.userMessage(askedId)?.isOwn;
    if (!isOwn) endBegunWork(parts, user, replies.segmentsOf(id));
  }
}

/** Who waits for that end is told a moment later, which would begin a new turn. */
function endSubscriptions(
  { rows, service }: SurroundingParts,
  { userId }: OwnedThread,
  targetId: string,
) {
  const sql = "SELECT id FROM thread_subscriptions WHERE target_id = ? AND user_id = ?";
  for (const { id } of service.database.all(sql, [targetId, userId])) {
    rows.synced.write("thread_subscriptions", String(id), null);
  }
}
