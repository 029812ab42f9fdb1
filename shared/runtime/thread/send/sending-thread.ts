import type { StreamRequestBody, ThreadStatus } from "../../../types/chat.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { ThreadView } from "../view/thread-view.ts";

export type StreamParams = Omit<StreamRequestBody, "threadId" | "deviceComputerId">;

/** The stop of an earlier turn, which has to reach the service before the next one is posted. */
export type StopRequest = Promise<unknown> | null | undefined;

/** What sending needs of a thread's line to the service. */
export interface SendingSession {
  preStreamError: { message: string; code?: string; userMessageId?: string } | null;
  attach(
    threadId: string,
    mode: { type: "send"; params: StreamParams },
  ): { promise: Promise<"done" | "pre_stream_error">; abort(): void };
  postUnseen(
    threadId: string,
    params: StreamParams,
  ): Promise<{ ok: true } | { ok: false; rejected: boolean }>;
}

/** What sending needs of an open thread. */
export interface SendingThread {
  readonly threadId: string;
  readonly threadRow: { mode?: string | null } | null;
  readonly serverStatus: ThreadStatus;
  readonly view: ThreadView;
  readonly composer: {
    readonly input: ComposerInput;
    readonly editingMessageId: string | null;
    setEditingMessageId(id: string | null): void;
    dismissError(): void;
  };
  readonly stream: {
    readonly session: SendingSession;
    readonly state: {
      readonly lastEndReason: string | null;
      forgetCompletedTurns(ids: readonly string[]): void;
    };
    start(userMessageId: string): StopRequest;
    end(reason: "completed", options: { discardActiveTurn: boolean }): void;
    cancel(options: { handoff: boolean; discardActiveTurn: boolean }): StopRequest;
    setAbort(abort: () => void): void;
    discardLiveTurnForTruncation(): void;
  };
  readonly operations: {
    readonly requiredAction: object | null;
    supersedeRequiredActionForNewTurn(): void;
  };
  readonly display: {
    readonly turnStatus: { readonly isGenerating: boolean; readonly isAnyStreaming: boolean };
    readonly scroll: { requestPinToLatest(): void };
  };
  readonly history: { resetToNewestWindow(): unknown };
  markSubmitStarted(): void;
}

export interface SendingTab {
  readonly visibility: string;
  /** Missing while the tab is only a name in its strip. */
  readonly content: SendingThread | null | undefined;
}
