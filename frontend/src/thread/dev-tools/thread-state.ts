/*
 * Turns the live stores of a thread into plain objects that can be logged, compared or serialized.
 * The full snapshot joins the stream and display parts, which can also be taken alone, and adds
 * the login state. Missing times become the word "unknown" instead of being left out.
 */
import { isToolCall, type Segment } from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";

/** All that a driver may want to know of a thread, as plain data. */
export function threadState(thread: Thread) {
  const { auth, session } = thread.runtime;
  // Without a banner message the errors key is absent altogether, not an empty list.
  const message = thread.display.turnStatus.errorBanner?.message;
  return {
    threadId: thread.threadId,
    threadCreatedAt: isoTime(thread.threadRow?.created_at),
    stream: streamState(thread),
    display: displayState(thread),
    auth: {
      loggedIn: session.isLoggedIn,
      email: session.user?.email,
      hasToken: !!auth.getAuthToken(),
    },
    ...(message && { errors: [{ message, setAt: "unknown" }] }),
  };
}

export function streamState({ display, stream: { session, state }, view }: Thread) {
  return {
    streamState: state.streamState,
    isStreaming: display.turnStatus.isStreaming,
    hasStreamEnded: state.hasStreamEnded,
    connectionPhase: session.connection,
    reconnectAttempt: session.reconnectAttempt,
    messagesCount: view.messages.length,
    liveSegmentsCount: state.liveSegments.length,
    liveSegments: state.liveSegments.map(segmentState),
  };
}

/**
 * Gathers tool calls per message and again as one flat list in message order. The preview takes up
 * to 100 characters from each text segment and 200 in all, so texts of 150, 80 and 50 characters
 * contribute 100, 80 and 20.
 */
export function displayState({ display }: Thread) {
  const messages = display.visibleMessages.map(({ id, role, created_at, segments }) => ({
    id,
    role,
    createdAt: isoTime(created_at),
    segmentCount: segments.length,
    toolCalls: segments.filter(isToolCall).map(({ id, name, status, input, errorText }) => ({
      id,
      name: name || "unknown",
      status,
      input,
      errorText,
    })),
    textPreview: segments
      .map((segment) => (segment.type === "text" ? segment.content.slice(0, 100) : ""))
      .join("")
      .slice(0, 200),
  }));
  const toolCalls = messages.flatMap((message) => message.toolCalls);
  return { messagesCount: messages.length, messages, toolCalls };
}

export function segmentState(segment: Segment) {
  // A tool call has its content set to undefined, which JSON.stringify then omits.
  return { type: segment.type, content: isToolCall(segment) ? undefined : segment.content };
}

function isoTime(time: number | null | undefined): string {
  // Zero counts as missing too, so the epoch itself reads as "unknown".
  return time ? new Date(time).toISOString() : "unknown";
}
