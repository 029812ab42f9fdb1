/*
 * Acts the part of other windows and records what the page asks for its own. Closed windows form
 * one list: `closeOther` puts an entry in front and signals it, `restoreClosed` takes one out and
 * signals that, and `forgetClosed` drops a user's entries without a signal.
 */
import type {
  ClosedWindowEntry,
  NewWindowRequest,
  WindowSnapshot,
  WindowsBridge,
} from "../../../types/windows.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `window`, as far as it concerns other windows. */
export class MemoryWindow implements WindowsBridge {
  initialSpaceId: string | null = null;
  title = "";
  spaceId: string | null = null;
  readonly created: NewWindowRequest[] = [];
  readonly snapshots: WindowSnapshot[] = [];
  /** Newest first. */
  closedWindows: ClosedWindowEntry[] = [];
  private readonly closed = new Listeners<ClosedWindowEntry>();
  private readonly consumed = new Listeners<{ sessionId: string }>();
  readonly onClosed = this.closed.add;
  readonly onClosedConsumed = this.consumed.add;

  /** Another window closes. */
  closeOther(sessionId: string, windowSnapshot: WindowSnapshot) {
    const entry = { kind: "window" as const, sessionId, closedAt: Date.now(), windowSnapshot };
    this.closedWindows.unshift(entry);
    this.closed.send(entry);
  }

  async create(request: NewWindowRequest) {
    // `push` returns the new length, so the first request gets "window-1" and the second
    // "window-2".
    return `window-${this.created.push(request)}`;
  }

  notifySnapshot(snapshot: WindowSnapshot) {
    // Copied, so that the record keeps the state of this moment if the page goes on changing its
    // object.
    this.snapshots.push(structuredClone(snapshot));
  }

  async getRecentlyClosed() {
    return structuredClone(this.closedWindows);
  }

  async forgetClosed(userId: string) {
    this.closedWindows = this.closedWindows.filter(
      ({ windowSnapshot }) => windowSnapshot.userId !== userId,
    );
  }

  /**
   * Without an id the newest window is restored. If the list is empty the id stays undefined,
   * nothing matches, and the answer is null.
   */
  async restoreClosed(sessionId = this.closedWindows[0]?.sessionId) {
    const entry = this.closedWindows.find((closed) => closed.sessionId === sessionId);
    if (!entry) return null;
    // Taken out before the signal is sent, so a listener that reads the list no longer finds the
    // entry.
    this.closedWindows = this.closedWindows.filter((closed) => closed !== entry);
    this.consumed.send({ sessionId: entry.sessionId });
    return entry;
  }

  async setTitle(title: string) {
    this.title = title;
  }

  setCurrentSpace(spaceId: string | null) {
    this.spaceId = spaceId;
  }
}
