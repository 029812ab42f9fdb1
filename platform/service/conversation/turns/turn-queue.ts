import { workFor } from "../../computers/current-caller.ts";
import { isDiskFull } from "../../full-disk.ts";
import type { ChatRows } from "../rows/chat-rows.ts";
import type { UserMessage } from "../rows/message-rows.ts";
import { saveAgainMs, Turn, type TurnParts } from "./turn.ts";
import type { LedgerEntry, TurnLedger } from "./turn-ledger.ts";

/** A reader whose line dropped shortly before the end comes back within this time. */
const eventsLastMs = 5 * 60_000;

/** The states of the one turn that a thread's `status` tells of. */
const lastTurnStates = ["running", "asking", "failed"] as const;

const deletionFailure = { code: "unexpected", text: "The chat was deleted during this reply." };

/** Runs one turn at a time in each thread, and keeps those that ended a short while ago. */
export class TurnQueue {
  /** By thread. A turn is open while it runs or asks. */
  private readonly open = new Map<string, Turn>();
  /** By thread, each with what cancels the timer that forgets it. */
  private readonly ended = new Map<string, Map<Turn, () => void>>();
  private readonly parts: TurnParts;

  constructor(
    parts: Omit<TurnParts, "onEnd">,
    private readonly rows: ChatRows,
    private readonly ledger: TurnLedger,
  ) {
    this.parts = { ...parts, onEnd: (turn) => this.finish(turn) };
  }

  /** Takes up the turns that the last service left running, and starts those that waited for them. */
  recover(): void {
    for (const entry of this.ledger.all("running")) {
      const turn = this.reopen(entry);
      workFor(entry.obstacle, () => turn?.recover());
    }
    // The time of their questions runs on.
    for (const { threadId } of this.ledger.all("asking")) this.openTurn(threadId);
    for (const { threadId } of this.ledger.all("waiting")) this.startNext(threadId);
  }

  /** The same for a thread that was deleted and is back. */
  recoverThread(threadId: string): void {
    for (const entry of this.ledger.inThread(threadId, "running")) {
      this.reopen(entry)?.fail(deletionFailure);
    }
    this.startNext(threadId);
  }

  openTurn(threadId: string): Turn | null {
    const open = this.open.get(threadId);
    if (open) return open;
    const [asking] = this.ledger.inThread(threadId, "asking");
    return asking ? this.reopen(asking) : null;
  }

  /** The turns of a thread whose events can be read. */
  readableTurns(threadId: string): Turn[] {
    const open = this.openTurn(threadId);
    return [...(open ? [open] : []), ...(this.ended.get(threadId)?.keys() ?? [])];
  }

  enqueue(message: UserMessage): void {
    this.forgetEnded(message.threadId, new Set([message.id]));
    this.ledger.enter(message, "waiting");
  }

  /** Starts the first message that waits, unless a turn is open. */
  startNext(threadId: string): void {
    if (this.openTurn(threadId)) return;
    const [next] = this.ledger.inThread(threadId, "waiting");
    const message = next && this.rows.messages.userMessage(next.messageId);
    if (!message) return;
    const turn = new Turn(this.parts, message);
    // It may begin at the end of somebody else's, or after a restart.
    workFor(next.obstacle, () => turn.start());
    this.open.set(threadId, turn);
  }

  /** Lets the thread's last turn go on, or that of a reply, if it has failed. */
  continueFailed(threadId: string, replyId?: string): Turn | null {
    const failed = replyId
      ? this.rows.replies.hasFailed(replyId) && this.ledger.ofReply(threadId, replyId)
      : this.ledger.inThread(threadId, "failed")[0];
    if (!failed || this.openTurn(threadId)) return null;
    const kept = this.readableTurns(threadId).find(({ reply }) => reply.id === failed.replyId);
    this.forgetEnded(threadId, new Set([failed.messageId]));
    if (kept) this.open.set(threadId, kept);
    // The agent is told the time from it, and days may have passed.
    this.rows.messages.markSeen(failed.messageId);
    const turn = kept ?? this.reopen(failed);
    turn?.goOn();
    return turn;
  }

  /** For messages that are deleted. What waits behind them is left to `startNext`. */
  drop(threadId: string, messageIds: string[]): void {
    const ids = new Set(messageIds);
    const open = this.open.get(threadId);
    if (open && ids.has(open.message.id)) {
      this.open.delete(threadId);
      open.discard();
    }
    const [last] = lastTurnStates.flatMap((state) => this.ledger.inThread(threadId, state));
    if (last && ids.has(last.messageId)) {
      this.rows.replies.dropDraft(last.replyId);
      // A reply that was never saved may have changed files all the same.
      if (!this.rows.synced.read("messages", last.replyId))
        this.rows.messages.delete([last.replyId]);
      this.rows.threads.update(threadId, { status: "idle", error_text: null });
    }
    this.forgetEnded(threadId, ids);
    this.endSubscriptions(threadId, messageIds);
    this.ledger.remove(messageIds);
  }

  /** What these turns have subscribed to would begin one that may do all that an earlier turn may. */
  private endSubscriptions(threadId: string, messageIds: string[]) {
    const subscriptions = this.parts.around.service.database.all(
      `SELECT id FROM thread_subscriptions WHERE thread_id = ? AND created_at >= (
         SELECT min(started_at) FROM turns WHERE message_id IN (SELECT value FROM json_each(?)))`,
      [threadId, JSON.stringify(messageIds)],
    );
    for (const { id } of subscriptions) {
      this.rows.synced.write("thread_subscriptions", id as string, null);
    }
  }

  private reopen(entry: LedgerEntry): Turn | null {
    const { messageId, threadId, replyId, startedAt, step, obstacle } = entry;
    const message = this.rows.messages.userMessage(messageId);
    if (!message) return null;
    const turn = new Turn(this.parts, message, { replyId, startedAt, step });
    workFor(obstacle, () => turn.restore(this.rows.replies.segmentsOf(replyId)));
    this.open.set(threadId, turn);
    return turn;
  }

  private finish(turn: Turn) {
    const { id, threadId } = turn.message;
    const ended = this.ended.get(threadId) ?? new Map<Turn, () => void>();
    const forget = () => this.forgetEnded(threadId, new Set([id]));
    this.ended.set(threadId, ended.set(turn, this.parts.timers.after(eventsLastMs, forget)));
    this.open.delete(threadId);
    this.startNextOnceSaved(threadId);
  }

  /** Nobody else would start it after a full disk. */
  private startNextOnceSaved(threadId: string) {
    try {
      this.startNext(threadId);
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      this.parts.timers.report(error);
      this.parts.timers.after(saveAgainMs, () => this.startNextOnceSaved(threadId));
    }
  }

  private forgetEnded(threadId: string, messageIds: Set<string>) {
    const ended = this.ended.get(threadId);
    if (!ended) return;
    for (const [turn, cancelTimer] of ended) {
      if (!messageIds.has(turn.message.id)) continue;
      cancelTimer();
      ended.delete(turn);
    }
    if (ended.size === 0) this.ended.delete(threadId);
  }
}
