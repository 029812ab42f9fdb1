/*
 * Works out from plain facts about one message what stands around it: the footer, the stop buttons
 * and the reason why the reader has to wait. deriveMessageChrome settles ended and failed turns
 * first, and asks for a reason to wait only while a reply is generated. The reason then becomes a
 * translated label, and a last check tells whether a row shows it. Nothing is stored here, so the
 * chrome follows from the facts alone.
 */
import { t } from "@lingui/core/macro";
import type { ThreadStatus } from "../../../../types/chat.ts";
import type { ConnectionPhase } from "../connection/stream-session.ts";
import type { Segment } from "../records/segments.ts";
import type { TurnPhase } from "./derive-turn.ts";

export type BlockingReason =
  | "required-action"
  | "reconnecting"
  | "waiting"
  | "connecting"
  | "planning"
  | "working"
  | "error"
  | "interrupted";

export type EmptyAssistantStatus = "connecting" | "reconnecting" | "thinking";

/** What stands around a message while its turn runs, and afterwards. */
export interface MessageChrome {
  showFooter: boolean;
  showComposerStop: boolean;
  showBubbleStop: boolean;
  isStreamingTail: boolean;
  blockingReason: BlockingReason | null;
}

export interface ChromeFacts {
  isAssistant: boolean;
  /** The last of the visible messages. */
  isTail: boolean;
  isCurrentlyStreaming: boolean;
  /** The message has started the turn that runs. */
  isStreamTrigger: boolean;
  outcome: string | null | undefined;
  isGenerating: boolean;
  phase: TurnPhase;
  connection: ConnectionPhase;
  serverStatus: ThreadStatus;
  hasRequiredAction: boolean;
  hasError: boolean;
  isInPlanningGap: boolean;
  hasVisibleActivityIndicator: boolean;
  hasAnswerText: boolean;
}

export const noChrome: MessageChrome = {
  showFooter: false,
  showComposerStop: false,
  showBubbleStop: false,
  isStreamingTail: false,
  blockingReason: null,
};

export function deriveMessageChrome(facts: ChromeFacts): MessageChrome {
  const { isAssistant, isTail } = facts;
  const footer = { ...noChrome, showFooter: isAssistant };
  // An outcome settles the messages of the assistant only. A user's message at the tail goes on to
  // the checks below, whatever its outcome, because the stop button and the label can stand with
  // it.
  if ((isAssistant && facts.outcome) || !(isTail || facts.isCurrentlyStreaming)) return footer;
  // Must come before the check for generating: a failed turn then offers no stop button and no
  // streaming tail, even if isGenerating still holds.
  if (facts.hasError) return { ...footer, blockingReason: "error" };
  if (facts.isGenerating) {
    return {
      showFooter: false,
      showComposerStop: true,
      showBubbleStop: facts.isStreamTrigger,
      isStreamingTail: isAssistant,
      blockingReason: blockingReasonOf(facts),
    };
  }
  // Here the turn has no outcome and no error, and nothing is generated. A reply at the tail
  // without answer text must have been broken off; one with such text gets its footer alone.
  const isCutOff = isAssistant && isTail && !facts.hasAnswerText;
  return isCutOff ? { ...footer, blockingReason: "interrupted" } : footer;
}

/**
 * The first match wins, so the order is the ranking: with a required action during a reconnect the
 * result is "required-action". Null means that an activity indicator already shows the progress.
 */
function blockingReasonOf(facts: ChromeFacts): BlockingReason | null {
  const { phase, connection } = facts;
  if (facts.hasRequiredAction || phase === "awaiting-action") return "required-action";
  if (connection === "reconnecting") return "reconnecting";
  if (facts.serverStatus === "waiting") return "waiting";
  if (connection === "connecting" || phase === "sending") return "connecting";
  if (facts.isInPlanningGap || phase === "planning") return "planning";
  return facts.hasVisibleActivityIndicator ? null : "working";
}

/**
 * Only the last segment counts. A text followed by a tool call gives false, and so do a text of
 * mere whitespace and an empty list.
 */
export function hasAnswerText(segments: readonly Segment[]): boolean {
  const last = segments.at(-1);
  return (last?.type === "text" || last?.type === "summary") && /\S/.test(last.content);
}

/** A question of the agent has a card of its own, and so no label. */
export function blockingStatusLabel(reason: BlockingReason | null): string | null {
  switch (reason) {
    case "connecting":
      return t`Connecting`;
    case "planning":
      return t`Planning`;
    case "working":
      return t`Working`;
    case "reconnecting":
      return t`Reconnecting`;
    case "waiting":
      return t`Waiting to retry`;
    case "interrupted":
      return t`Interrupted`;
    case "error":
      return t`Error`;
    // Takes in "required-action" as well as null.
    default:
      return null;
  }
}

export function emptyStatusLabel(status: EmptyAssistantStatus | null): string | null {
  // "thinking" is the one status that is no blocking reason; the others, and null, pass through.
  return status === "thinking" ? t`Thinking` : blockingStatusLabel(status);
}

/** `wrapOwnsStatus`: the row lies in a container, whose header tells that the agent works. */
export function showRowStatusLabel(row: {
  reason: BlockingReason | null;
  label: string | null;
  showFooter: boolean;
  wrapOwnsStatus: boolean;
}): boolean {
  // With the showFooter of the same chrome, "error" gets a label on a user's message but none on
  // an assistant's, whose footer is on.
  if (!row.label || row.showFooter) return false;
  return row.reason === "working" || !row.wrapOwnsStatus;
}
