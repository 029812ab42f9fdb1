import type {
  RequiredAction,
  StreamIntent,
  ThreadStatus,
  ToolCallStatus,
} from "../../../../types/chat.ts";
import type { ThreadView } from "../view/thread-view.ts";

/** What the live turn needs of its thread. Nothing of it is read while the stream is built. */
export interface StreamThread {
  readonly threadId: string;
  readonly view: ThreadView;
  readonly serverStatus: ThreadStatus;
  /**
   * Writable, because the live turn itself switches it between "running" and "stopped".
   */
  streamIntent: StreamIntent;
  readonly threadRow: { readonly model_id?: string | null } | null;
  readonly composer: { readonly input: { readonly selectedModelId?: string | null } };
  readonly operations: {
    readonly requiredAction: RequiredAction | null | undefined;
    readonly requiredActionDecisions: {
      set(toolCallId: string, status: ToolCallStatus): unknown;
      delete(toolCallId: string): unknown;
    };
    supersedeRequiredActionForNewTurn(): void;
    handleToolActionRequired(action: RequiredAction): void;
    clearToolStores(): void;
  };
  readonly display: {
    /**
     * Reset to false by the live turn when a new one starts.
     */
    threadErrorDismissed: boolean;
    readonly turnStatus: { readonly isGenerating: boolean };
  };
}
