/*
 * Reduces what the server, the local stream and the history say of a turn to one summary for
 * display. `deriveTurn` is pure: it computes the phase, the generating flag, the error and the
 * tail decision independently from the same inputs, so they may differ in what they stress. Only
 * the banner depends on another result, the error. Errors are ranked, and just the first that
 * applies is reported.
 */
import { t } from "@lingui/core/macro";
import { isAtWork, type StreamIntent, type ThreadStatus } from "../../../../types/chat.ts";
import type { StreamEndReason } from "../connection/stream-host.ts";
import type { ConnectionPhase, GenerationError } from "../connection/stream-session.ts";
import {
  type BannerHandler,
  bannerAction,
  chatErrorCard,
  type ErrorBanner,
  genericErrorCard,
  localizeServiceUnavailable,
  normalizeFailureText,
  streamErrorKind,
} from "./error-texts.ts";

export type TurnPhase =
  | "hydrating"
  | "idle"
  | "sending"
  | "streaming"
  | "planning"
  | "awaiting-action"
  | "reconnecting"
  | "failed-transport";

/**
 * The sources may contradict each other, as when the server's status still says streaming after
 * the local stream has completed. The functions below settle such conflicts by the order of their
 * checks.
 */
export interface TurnInputs {
  connection: ConnectionPhase;
  streamIntent: StreamIntent;
  serverStatus: ThreadStatus;
  /** What the thread's row says of a failure that is not past; it may be empty. */
  serverError: string | null;
  localStreamState: ThreadStatus;
  lastEndReason: StreamEndReason | null;
  requiredAction: boolean;
  hydrated: boolean;
  hasHistory: boolean;
  hasServerContent: boolean;
  hasVisuallyActiveSegment: boolean;
  generationError: GenerationError | null;
  inPlanningGap: boolean;
  threadErrorDismissed: boolean;
  preStreamError: { code?: string } | null;
  composerError: string | null;
  /** The turn has failed here, and no reply was saved. */
  clientAbandonedWithoutAnswer: boolean;
  lastFailure: string | null;
  retryUserMessageId: string | null;
  continueAssistantMessageId: string | null;
  contentBodySettled: boolean;
}

export type TurnRecovery =
  | { action: "retry"; userMessageId: string }
  | { action: "continue"; assistantMessageId: string }
  | { action: "sign-in" };

export interface TurnError {
  title: string;
  message: string;
  source: "pre-stream" | "generation" | "transport" | "composer";
  recovery: TurnRecovery | null;
}

export interface TurnSummary {
  state: TurnPhase;
  isGenerating: boolean;
  isLocalStreamActive: boolean;
  error: TurnError | null;
  errorBanner: ErrorBanner | null;
  tail: ReturnType<typeof tailDecision>;
}

/** Says where a turn stands, from what the service, the stream and the history each know of it. */
export function deriveTurn(inputs: TurnInputs): TurnSummary {
  const error = errorOf(inputs);
  return {
    state: phaseOf(inputs),
    isGenerating: isGenerating(inputs),
    isLocalStreamActive: inputs.localStreamState !== "idle",
    error,
    errorBanner: error && bannerOf(error, inputs),
    tail: tailDecision(inputs.streamIntent, inputs.localStreamState, inputs.connection),
  };
}

/**
 * Asks for a watch only when the turn should run and nothing here follows it. A local stream or a
 * connection in any state but "idle", even a failed one, prevents a second watch.
 */
export function tailDecision(
  streamIntent: StreamIntent,
  localStreamState: ThreadStatus,
  connection: ConnectionPhase,
): "idle" | "resume-watch" {
  const isUnwatched = localStreamState === "idle" && connection === "idle";
  return streamIntent === "running" && isUnwatched ? "resume-watch" : "idle";
}

/**
 * The first match wins, so failure hides a required action, and a required action hides a
 * reconnect. Without a local stream the phase can only be "hydrating" or "idle" from there on,
 * whatever the connection does.
 */
function phaseOf(inputs: TurnInputs): TurnPhase {
  const { connection, localStreamState } = inputs;
  if (connection === "failed" || localStreamState === "error") return "failed-transport";
  if (inputs.generationError) return "idle";
  if (inputs.requiredAction) return "awaiting-action";
  if (connection === "reconnecting") return "reconnecting";
  if (localStreamState === "idle") {
    // Hydrating needs both signs of messages; a thread without them has nothing to wait for and is
    // idle.
    return !inputs.hydrated && inputs.hasHistory && inputs.hasServerContent ? "hydrating" : "idle";
  }
  if (inputs.hasVisuallyActiveSegment) return "streaming";
  if (inputs.inPlanningGap) return "planning";
  // A local stream that shows no activity yet is "streaming" once the connection is, and "sending"
  // before that, for example while it is "connecting".
  return connection === "streaming" ? "streaming" : "sending";
}

function isGenerating({
  streamIntent,
  serverStatus,
  localStreamState,
  lastEndReason,
}: Pick<
  TurnInputs,
  "streamIntent" | "serverStatus" | "localStreamState" | "lastEndReason"
>): boolean {
  const isStopped = streamIntent === "stopped";
  // A stop counts at once, even while the local stream has not wound down. This must come before
  // the check of that stream.
  if (isStopped && lastEndReason === "stopped") return false;
  if (localStreamState !== "idle") return true;
  // The row lags behind the stream.
  if (isStopped && lastEndReason === "completed" && isAtWork(serverStatus)) return false;
  if (serverStatus === "error" || lastEndReason === "errored") return false;
  // A running intent is enough, even if the server still says idle. With a stopped intent the
  // server decides: "streaming" and no end reason gives true.
  return !isStopped || isAtWork(serverStatus);
}

/**
 * A refusal before the stream comes first and ignores `threadErrorDismissed`. Dismissal silences
 * generation and transport errors alike, which lets a composer error through; otherwise that one
 * waits behind them.
 */
function errorOf(inputs: TurnInputs): TurnError | null {
  const { preStreamError, composerError } = inputs;
  if (preStreamError) {
    const { title, message, actions } = preStreamCard(inputs);
    const handler = actions[0]?.handler;
    return { title, message, source: "pre-stream", recovery: handler ? recover(handler) : null };
  }
  const failure = inputs.threadErrorDismissed
    ? null
    : (generationErrorOf(inputs) ?? transportErrorOf(inputs));
  if (failure || !composerError) return failure;
  const title = t`Can't send this message`;
  return { title, message: composerError, source: "composer", recovery: null };
}

function preStreamCard({ preStreamError }: TurnInputs): ErrorBanner {
  return chatErrorCard(preStreamError?.code) ?? genericErrorCard();
}

function recover(action: BannerHandler, messageId?: string | null): TurnRecovery {
  if (action === "retry") return { action, userMessageId: messageId ?? "" };
  return action === "continue" ? { action, assistantMessageId: messageId ?? "" } : { action };
}

/**
 * Continuing is preferred to retrying, and is offered even for a kind of error that cannot be
 * retried, as long as there is a reply to continue.
 */
function generationErrorOf(inputs: TurnInputs): TurnError | null {
  const { generationError, continueAssistantMessageId: continueId } = inputs;
  if (!generationError) return null;
  const { retryable, ...texts } = streamErrorKind(generationError.code, generationError.message);
  const retry = retryable ? recover("retry", inputs.retryUserMessageId) : null;
  const recovery = continueId ? recover("continue", continueId) : retry;
  return { ...texts, source: "generation", recovery };
}

/**
 * Tells of a failure only when no local stream exists, so an old error on the row does not show
 * over a new attempt.
 */
function transportErrorOf(inputs: TurnInputs): TurnError | null {
  if (inputs.localStreamState !== "idle") return null;
  const { retryUserMessageId: retryId, continueAssistantMessageId: continueId } = inputs;
  const retry = retryId ? recover("retry", retryId) : null;
  const goOn = continueId ? recover("continue", continueId) : null;
  const failure = normalizeFailureText(inputs.lastFailure);

  // Compared with null because an empty text still marks a failure. The `||` chain below then
  // passes over the empty text to the last failure seen here, and at last to a fixed sentence.
  if (inputs.serverError !== null) {
    const message =
      localizeServiceUnavailable(inputs.serverError.trim()) ||
      failure ||
      t`The server marked this request as failed without an error message.`;
    return { title: t`Generation failed`, message, source: "generation", recovery: goOn ?? retry };
  }
  if (!inputs.clientAbandonedWithoutAnswer) return null;
  const message =
    failure ?? t`The reply never arrived. The connection dropped before anything was saved.`;
  // Retry comes before Continue here, the reverse of the case above, since no reply was saved for
  // this turn.
  return { title: t`Connection dropped`, message, source: "transport", recovery: retry ?? goOn };
}

/**
 * Errors of the turn wait until the body has settled, while refusals and composer errors show at
 * once. Only the banner is held back: `error` in the summary is set all the same.
 */
function bannerOf(error: TurnError, inputs: TurnInputs): ErrorBanner | null {
  const { title, message, source, recovery } = error;
  const isOfTurn = source === "generation" || source === "transport";
  if (isOfTurn && !inputs.contentBodySettled) return null;
  return { title, message, actions: recovery ? [bannerAction(recovery.action)] : [] };
}
