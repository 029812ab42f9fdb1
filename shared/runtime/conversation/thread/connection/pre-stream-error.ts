import { parseRecord } from "../../../../json.ts";
import type { RequiredActionDecision } from "../../../../types/chat.ts";
import { readJson } from "../../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../../ground/storage/runtime-storage.ts";

/** A turn that was refused before anything streamed. */
export interface PreStreamError {
  message: string;
  code?: string;
  userMessageId?: string;
  /** Answers to the agent that did not get through: a retry sends these again, not the message. */
  decisions?: readonly RequiredActionDecision[];
}

export function refusalToError({ status, body }: { status: number; body: string }): PreStreamError {
  const { code, message } = parseRecord(body) ?? {};
  return {
    message: (typeof message === "string" && message) || body || `Request failed (${status})`,
    code: (typeof code === "string" && code) || (status === 404 ? "not_found" : undefined),
  };
}

/** Keeps a thread's refusal over a reload. */
export function preStreamErrorStorage(storage: RuntimeStorage) {
  const keyOf = (threadId: string) => `preStreamError:${threadId}`;
  return {
    storePreStreamError(threadId: string, error: PreStreamError) {
      storage.set(keyOf(threadId), JSON.stringify(error));
    },
    loadPreStreamError(threadId: string): PreStreamError | null {
      const stored = readJson(storage, keyOf(threadId));
      return typeof stored?.message === "string" ? { ...stored, message: stored.message } : null;
    },
    clearPreStreamError(threadId: string) {
      storage.remove(keyOf(threadId));
    },
  };
}
