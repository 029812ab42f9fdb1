import { cancelledText } from "#shared/types/chat.ts";
import type { Admission, AdmissionParts } from "./admission.ts";

/** The request of a Stop leaves before its upload, and is not much later when it is overtaken. */
const requestLagMs = 2_000;

/**
 * A Stop comes twice, as a request and as an uploaded `desired_stream`, or offline only as the upload.
 * It ends one turn: the second to come must not end the turn that was waiting behind.
 */
export class Stops {
  /** The threads in which a request has let a waiting turn start. */
  private readonly uploadExpected = new Set<string>();
  /** The threads in which an upload has just done so. */
  private readonly requestExpected = new Set<string>();

  constructor(
    private readonly parts: AdmissionParts,
    private readonly admission: Admission,
  ) {}

  requested(threadId: string): void {
    if (this.requestExpected.delete(threadId)) return;
    if (this.stop(threadId)) this.uploadExpected.add(threadId);
  }

  /** It concerns only what was sent before it was pressed. */
  uploaded(threadId: string, pressedAt: number): void {
    const { ledger, queue, rows, timers } = this.parts;
    const sentBefore = (messageId: string) => {
      const message = rows.messages.userMessage(messageId);
      return message && message.createdAt < pressedAt ? message : null;
    };
    const isEcho = this.uploadExpected.delete(threadId);
    const open = queue.openTurn(threadId);
    if (isEcho && open) return;

    if (!open) {
      // Sent offline and stopped there: the first of them is the one whose turn the user saw.
      const [first] = ledger.inThread(threadId, "expected");
      const message = first && sentBefore(first.messageId);
      if (message) this.admission.giveUp(message);
    } else if (sentBefore(open.message.id) && this.stop(threadId)) {
      this.requestExpected.add(threadId);
      timers.after(requestLagMs, () => this.requestExpected.delete(threadId));
    }
  }

  /** A turn has started for a new message. An earlier Stop has no second half to come for it. */
  forget(threadId: string): void {
    this.uploadExpected.delete(threadId);
    this.requestExpected.delete(threadId);
  }

  /** Whether another turn has started in the place of the stopped one. */
  private stop(threadId: string): boolean {
    this.parts.queue.openTurn(threadId)?.stop(cancelledText);
    return this.parts.queue.openTurn(threadId) !== null;
  }
}
