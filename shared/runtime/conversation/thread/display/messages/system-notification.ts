/*
 * Finds what a system notice points to and whether that can be opened. The context is taken from
 * the segments and turned into a target, which is then weighed against a cached session. Each step
 * accepts null from the one before, so a notice without a context ends as one that cannot be
 * opened.
 */
import { textOf } from "../../../../../json.ts";
import type { JsonRecord } from "../../../../../types/chat.ts";
import { isToolCall, type Segment } from "../../records/segments.ts";

/** What a notice in the transcript is about. */
export type SystemNotificationTarget =
  | { kind: "terminal"; sessionId: string; computerId: string | null }
  | { kind: "thread"; threadId: string; title: string | null };

export function notificationContextOf(segments: readonly Segment[]): JsonRecord | null {
  for (const segment of segments) {
    // The first text segment with a context wins; later ones are not looked at.
    if (!isToolCall(segment) && segment.type === "text" && segment.context) return segment.context;
  }
  return null;
}

export function systemNotificationTarget(
  context: JsonRecord | null,
): SystemNotificationTarget | null {
  const [sessionId, threadId] = [textOf(context?.sessionId), textOf(context?.childThreadId)];
  if (context?.event === "terminal.exited" && sessionId) {
    return { kind: "terminal", sessionId, computerId: textOf(context.computerId) ?? null };
  }
  if (context?.event === "thread.finished" && threadId) {
    return { kind: "thread", threadId, title: textOf(context.title) ?? null };
  }
  return null;
}

export function notificationTargetOpenable(
  target: SystemNotificationTarget | null,
  cachedSession: object | null | undefined,
): boolean {
  // A thread can be opened without a session, a terminal only with one; a null target gives false.
  return target?.kind === "terminal" ? Boolean(cachedSession) : target !== null;
}
