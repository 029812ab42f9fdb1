import type {
  ChatStreamPayloads,
  RequiredAction,
  RequiredActionDecision,
} from "../../../../types/chat.ts";
import type { LocalCopy } from "../mirror/stream-mirror.ts";
import type { ThreadEvent } from "../protocol/thread-events.ts";

export type StreamEndReason = "completed" | "stopped" | "errored";

export type ResumeUserMessage = ChatStreamPayloads["user_message"];

/** The live turn, as its connection sees it. */
export interface StreamHost {
  /** The last turn has ended, and its segments are still held. */
  holdsEndedTurn(): boolean;
  resumeStreaming(): void;
  endStreaming(reason: StreamEndReason): void;
  markDesiredStreamStopped(): void;
  applyResolvedModel(modelId: string): void;
  noteActiveTurn(assistantMessageId: string, replyToMessageId: string | null): void;
  addResumeUserMessage(message: ResumeUserMessage): void;
  handleToolActionRequired(action: RequiredAction): void;
  applyThreadEvent(event: ThreadEvent): void;
  /** False when the copy is of no use here; its cursor then is none either. */
  restoreLocalCopy(copy: LocalCopy): boolean;
  /** These answers did not reach the service. */
  takeBackDecisions(decisions: readonly RequiredActionDecision[]): void;
}
