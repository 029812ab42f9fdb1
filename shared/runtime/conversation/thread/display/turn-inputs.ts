/*
 * Reads a thread's composer, stream, history and view, and puts what matters to the current turn
 * into one plain record, changing nothing on the way. First it settles whether a failure is to be
 * shown; only then, or when there is a generation error, does it search the messages for one to
 * send again or a reply to go on from. `TurnStatus` passes the record to `deriveTurn`, and asks
 * for it again before it resumes a failed turn.
 */
import { plainTextOf } from "../records/messages.ts";
import { isToolCall } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import type { TurnInputs } from "./derive-turn.ts";

export function collectTurnInputs(thread: Thread): TurnInputs {
  const { composer, display, history, operations, stream } = thread;
  const { serverStatus, streamIntent, threadRow } = thread;
  const { connection, failReason, generationError, preStreamError } = stream.session;
  const { streamState, lastEndReason } = stream.state;
  const isIdle = streamState === "idle";
  const hasFailed = serverStatus === "error" && !hasEndedWellSince(thread);
  // The stream broke off here while the server reports no failure, and the newest message has
  // neither a reply nor a failed send. Once either is there, this is false again.
  const isAbandoned =
    isIdle && !hasFailed && lastEndReason === "errored" && !history.sync.isLastMessageSettled;
  const isErrorShown =
    isIdle && (hasFailed || isAbandoned) && !display.threadErrorDismissed && !preStreamError;
  const needsTargets = isErrorShown || generationError !== null;
  // A notice that began the last turn rules out a retry, and serves as the id to continue from
  // when no reply can.
  const notice = needsTargets ? noticeOfLastTurn(thread) : null;
  const { bodyView } = display.contentLoad;
  return {
    connection,
    streamIntent,
    serverStatus,
    serverError: hasFailed ? (threadRow?.error_text ?? "") : null,
    localStreamState: streamState,
    lastEndReason,
    requiredAction: operations.requiredAction !== null,
    hydrated: history.hydrated,
    hasHistory: Boolean(threadRow?.last_message_at),
    hasServerContent: history.hasServerContent,
    hasVisuallyActiveSegment: display.turnStatus.hasVisuallyActiveSegment,
    generationError,
    inPlanningGap: display.turnStatus.isInPlanningGap,
    threadErrorDismissed: display.threadErrorDismissed,
    preStreamError,
    composerError: composer.input.error,
    clientAbandonedWithoutAnswer: isAbandoned,
    lastFailure: failReason,
    retryUserMessageId: needsTargets && !notice ? retryTarget(thread) : null,
    continueAssistantMessageId: needsTargets ? (continueTarget(thread) ?? notice) : null,
    contentBodySettled: bodyView === "thread" || bodyView === "empty",
  };
}

/** The thread's row can still tell of a failure when the reply has gone on from it to its end. */
function hasEndedWellSince({ stream, view }: Thread): boolean {
  const last = view.messages.at(-1);
  const isEndKnown = stream.state.lastEndReason === "completed" && last?.role === "assistant";
  return isEndKnown && last.turn_outcome !== "errored";
}

/** The notice that has begun the last turn, if one has: the messages before it are answered. */
function noticeOfLastTurn({ view }: Thread): string | null {
  const { messages } = view;
  // With user 4, assistant 4, system 5, assistant 5, the search from the end skips the reply and
  // stops at the system row, whose predecessor has order 4. Its id is returned; had a user row
  // begun turn 5, the result would be null.
  const opener = messages.findLast(
    ({ role, turn_order }, index) =>
      role !== "assistant" && messages[index - 1]?.turn_order !== turn_order,
  );
  return opener?.role === "system" ? opener.id : null;
}

function retryTarget(thread: Thread): string | null {
  // A message with files but no text can be sent again too; one with neither is passed over for an
  // earlier one.
  const message = thread.view.messages.findLast(
    (row) => row.role === "user" && (plainTextOf(row) || row.files?.length),
  );
  return message?.id ?? null;
}

function continueTarget(thread: Thread): string | null {
  const { visibleMessages } = thread.view;
  const last = visibleMessages.findLast(({ role }) => role !== "system");
  // What only tells the user something stands behind the reply, in the same turn.
  const isNewest = last?.turn_order === visibleMessages.at(-1)?.turn_order;
  if (last?.role !== "assistant" || !isNewest) return null;
  // A reply of nothing but white space gives no place to continue from, whereas a single tool call
  // is enough.
  const hasContent = last.segments.some((segment) => isToolCall(segment) || segment.content.trim());
  return hasContent ? last.id : null;
}
