/*
 * Sends the HTTP requests of a chat turn and sorts refusals by status and text. One path opens an
 * event stream by send, watch or resume and hands back the raw response for others to read; the
 * other posts a message on its own and looks no further than whether it was taken. Both build the
 * body of a send in the same helper, so a message has the same shape whichever way it leaves.
 */
import { toError } from "../../../../to-error.ts";
import type {
  RequiredActionDecision,
  ResumeRequestBody,
  StreamRequestBody,
} from "../../../../types/chat.ts";
import { pathSegment } from "../../../../url/api-path.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { isAuthFailureText } from "../protocol/failure-texts.ts";
import type { StreamCursor } from "../protocol/stream-cursor.ts";
import { type PreStreamError, refusalToError } from "./pre-stream-error.ts";

export type StreamParams = Omit<StreamRequestBody, "threadId" | "sentAt" | "deviceComputerId">;

/** The three ways to a turn's events. */
export type AttachMode =
  | { type: "send"; params: StreamParams }
  | { type: "watch" }
  | { type: "resume"; replyId?: string; decisions?: readonly RequiredActionDecision[] };

/**
 * These names decide what reaches the service. A name that StreamParams lacks fails to compile,
 * but a key of StreamParams that is absent here compiles and is left out of the body, so a new
 * field has to be added in both places.
 */
const paramNames = [
  "content",
  "spaceId",
  "modelId",
  "files",
  "userMessageId",
  "rerunMessageId",
  "truncateFromMessageId",
  "truncateFromMessageOrder",
  "truncateFromEarlierIds",
  "seenMessages",
  "writtenAt",
  "mode",
  "visibility",
  "agentContextSnapshot",
  "effort",
  "costTier",
  "notification",
] as const satisfies (keyof StreamParams)[];

export function requestEvents(
  runtime: AppRuntime,
  threadId: string,
  mode: AttachMode,
  cursor: StreamCursor,
  signal: AbortSignal,
): Promise<Response> {
  const init = { signal, headers: { Accept: "text/event-stream" } };
  if (mode.type === "watch") {
    // An empty query stays an empty string, so the path then ends without a bare "?".
    const query = cursor.watchQuery;
    return runtime.api.fetch(`/chat/watch/${pathSegment(threadId)}${query && `?${query}`}`, init);
  }
  if (mode.type === "send") {
    const json = streamRequestBody(runtime, threadId, mode.params);
    return runtime.api.rpc.post("/chat/stream", { json }, init);
  }
  const json: ResumeRequestBody = {
    threadId,
    replyId: mode.replyId,
    decisions: mode.decisions?.length ? [...mode.decisions] : undefined,
    deviceComputerId: runtime.computer.deviceComputerId ?? undefined,
  };
  return runtime.api.rpc.post("/chat/resume", { json }, init);
}

function streamRequestBody(
  runtime: AppRuntime,
  threadId: string,
  params: StreamParams,
): StreamRequestBody {
  const given = paramNames.filter((name) => params[name]).map((name) => [name, params[name]]);
  const deviceComputerId = runtime.computer.deviceComputerId ?? undefined;
  // Taken when the body is built: a send repeated through requestEvents gets a new time, while the
  // two tries of postUnseenMessage share one.
  const sentAt = params.writtenAt && Date.now();
  return { threadId, ...Object.fromEntries(given), sentAt, deviceComputerId };
}

/**
 * The text counts as much as the status, so a 400 whose body tells of failed authentication is not
 * taken for a final refusal of the message.
 */
export function isAuthRefusal({ status, body }: { status: number; body: string }): boolean {
  return status === 401 || status === 403 || isAuthFailureText(body);
}

export function isClientError(status: number): boolean {
  return status >= 400 && status < 500;
}

/**
 * With rejected false there was no final answer: both tries failed in passing, or the user changed
 * in between.
 */
export type PostUnseenResult =
  | { ok: true }
  | { ok: false; rejected: false }
  | { ok: false; rejected: true; error: PreStreamError };

/** Posts a message whose reply is not followed now. Needs no open thread; tries twice. */
export async function postUnseenMessage(
  runtime: AppRuntime,
  threadId: string,
  params: StreamParams,
): Promise<PostUnseenResult> {
  const { session } = runtime;
  const userId = session.user?.id;
  const json = streamRequestBody(runtime, threadId, params);
  const userMessageId = params.userMessageId ?? params.rerunMessageId;
  const record = (name: string, info: object) =>
    runtime.debug.recordTransition(name, { threadId, ...info });

  // The second try follows without a pause, and is dropped if another user has signed in
  // meanwhile. Answers 500 and 202 give ok; 500 and 500 give rejected false; 422 ends the loop at
  // once.
  for (let tries = 0; tries < 2 && session.user?.id === userId; tries++) {
    try {
      const headers = { Accept: "application/json" };
      const response = await runtime.api.rpc.post("/chat/stream", { json }, { headers });
      if (response.ok) {
        // The reply isn't read here, so its body is let go; a failure to do so changes nothing for
        // the caller.
        response.body?.cancel().catch(() => {});
        record("post-unseen-accepted", { userMessageId });
        return { ok: true };
      }
      const refusal = { status: response.status, body: await response.text() };
      record("post-unseen-failed", refusal);
      if (isClientError(refusal.status) && !isAuthRefusal(refusal)) {
        return { ok: false, rejected: true, error: { ...refusalToError(refusal), userMessageId } };
      }
    } catch (error) {
      record("post-unseen-error", { error: toError(error).message });
    }
  }
  return { ok: false, rejected: false };
}
