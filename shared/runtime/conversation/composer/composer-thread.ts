import type { NewerText } from "../../../types/changes.ts";
import type { ThreadStream } from "../thread/stream/thread-stream.ts";
import type { ThreadView } from "../thread/view/thread-view.ts";
import type { ComposerAttachment, ComposerInput } from "./composer-input.ts";

/** A text with files, which gets an input of its own; or an input, by default the thread's main one. */
export interface StartTurnOptions {
  text?: string;
  files?: readonly ComposerAttachment[];
  source?: ComposerInput;
}

/** What a composer needs of its thread. Nothing of it is read while the composer is made. */
export interface ComposerThread {
  readonly threadId: string;
  readonly threadRow: {
    mode?: string | null;
    model_id?: string | null;
    visibility?: string | null;
  } | null;
  readonly view: ThreadView;
  readonly channel: { readonly isChannel: boolean };
  readonly display: {
    readonly contentLoad: { readonly contentLoadState: string | null | undefined };
  };
  readonly stream: ThreadStream;
  readonly operations: {
    readonly undo: { readonly isLoading: boolean; readonly isActive: boolean; finish(): void };
    hasPendingChangesAfterMessage(messageId: string): boolean;
    revertMessage(messageId: string, options: { force: boolean }): Promise<NewerText | null>;
  };
  startTurn(options?: StartTurnOptions): Promise<boolean>;
}
