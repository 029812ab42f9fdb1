import type { ComposerInput } from "../../composer/composer-input.ts";
import type { ThreadStream } from "../stream/thread-stream.ts";
import type { ThreadView } from "../view/thread-view.ts";
import type { PendingEdit } from "./pending-send.ts";

/** The stop of an earlier turn, which has to reach the service before the next one is posted. */
export type StopRequest = Promise<void> | null;

/** What sending needs of an open thread. */
export interface SendingThread {
  readonly threadId: string;
  readonly threadRow: { mode?: string | null } | null;
  readonly view: ThreadView;
  readonly composer: {
    readonly input: ComposerInput;
    readonly editingMessageId: string | null;
    readonly pendingEditChoice: object | null;
    setEditingMessageId(id: string | null): void;
    dismissError(): void;
    askAgain(messageId: string, submit: () => void): void;
  };
  readonly stream: ThreadStream;
  readonly display: {
    readonly turnStatus: { readonly isGenerating: boolean; readonly isAnyStreaming: boolean };
    readonly scroll: { requestPinToLatest(): void };
  };
  markSubmitStarted(): void;
}

/**
 * Whether a message has to wait for the reply that runs. Not when the agent asks the user, since a new message takes
 * the answer's place, nor for an edit that replaces what is being answered.
 */
export function isBusy(thread: SendingThread, edit?: PendingEdit): boolean {
  const { display, stream, view } = thread;
  const { activeTurnUserMessageId: answeredId } = view;
  const endsReply = edit && (!answeredId || edit.cleanupIds.includes(answeredId));
  return display.turnStatus.isGenerating && !stream.isAsking && !endsReply;
}

export interface SendingTab {
  readonly visibility: string;
  /** Missing while the tab is only a name in its strip. */
  readonly content: SendingThread | null | undefined;
}
