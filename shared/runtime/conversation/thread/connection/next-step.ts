import { t } from "@lingui/core/macro";
import { parseRecord } from "../../../../json.ts";
import { translateKnown } from "../../../../locale/i18n.ts";
import { type AttachMode, isAuthRefusal, isClientError } from "./chat-requests.ts";
import { type PreStreamError, refusalToError } from "./pre-stream-error.ts";
import type { RequestEnd } from "./stream-request.ts";

export const STREAM_RETRY_BASE_MS = 1000;
export const STREAM_RETRY_MAX_MS = 16_000;
/** Holds only until the service has said something; from then on there is a turn to wait for. */
export const STREAM_MAX_ATTEMPTS = 20;

export function retryDelayMs(attempt: number): number {
  return Math.min(STREAM_RETRY_BASE_MS * 2 ** (attempt - 1), STREAM_RETRY_MAX_MS);
}

export type NextStep =
  | { kind: "retry"; failure?: string }
  | { kind: "renew-token" }
  | { kind: "refuse"; error: PreStreamError }
  /** A refusal, unless the service has simply not heard of the turn yet. */
  | { kind: "not-found"; error: PreStreamError }
  /** The answer to the agent is lost, or the failed reply cannot go on. */
  | { kind: "give-up"; text: string; code?: string }
  | { kind: "complete" };

/** The statuses that mean "not now". */
const laterStatuses = [408, 425, 429];

/** What follows on a request that ended before its run did. */
export function nextStep(type: AttachMode["type"], end: RequestEnd, hasData: boolean): NextStep {
  if (end.kind === "refused") return afterRefusal(type, end);
  if (type === "resume" && !hasData) {
    if (end.kind === "no-body") return { kind: "give-up", text: t`No response body` };
    if (end.kind === "connect-timeout") return { kind: "give-up", text: t`Resume timed out` };
    const code = end.kind === "failed" && end.isOffline ? "offline" : undefined;
    return { kind: "give-up", text: t`Resume connection failed`, code };
  }
  if (end.kind === "read-timeout") return { kind: "retry", failure: t`SSE read timeout` };
  if (end.kind === "failed") {
    const fallback = type === "watch" ? t`Watch connection failed` : t`Stream connection failed`;
    return { kind: "retry", failure: end.message || fallback };
  }
  if (end.kind === "closed" && type === "watch") {
    return { kind: "retry", failure: t`The live connection closed before the reply finished.` };
  }
  return { kind: "retry" };
}

function afterRefusal(
  type: AttachMode["type"],
  refusal: { status: number; body: string },
): NextStep {
  const { status, body } = refusal;
  const error = refusalToError(refusal);
  if (type === "resume") return { kind: "refuse", error };
  if (isAuthRefusal(refusal)) return { kind: "renew-token" };
  if (type === "send" && isClientError(status)) return { kind: "refuse", error };
  if (type === "send") return { kind: "retry", failure: serviceWords(body) };
  if (status >= 500 || laterStatuses.includes(status)) {
    return { kind: "retry", failure: body.trim() || `Server returned HTTP ${status}` };
  }
  return status === 404 ? { kind: "not-found", error } : { kind: "complete" };
}

/** What else answers in its place sends pages. */
function serviceWords(body: string): string | undefined {
  const { message } = parseRecord(body) ?? {};
  return typeof message === "string" ? translateKnown(message) : undefined;
}

const requestNames = { send: "post-stream", watch: "watch", resume: "resume-stream" };

/** The entry of the debug timeline for such an end. */
export function describeEnd(type: AttachMode["type"], end: RequestEnd): [string, object?] {
  const request = requestNames[type];
  switch (end.kind) {
    case "refused":
      return [`${request}-failed`, { status: end.status, body: end.body.slice(0, 200) }];
    case "failed":
      return [`${request}-error`, { error: end.message }];
    case "no-body":
      return [`${request}-no-body`];
    case "closed":
      return [`${request}-ended-without-terminal`];
    case "connect-timeout":
      return [`${request}-timeout`];
    case "read-timeout":
      return ["sse-read-timeout"];
  }
}
