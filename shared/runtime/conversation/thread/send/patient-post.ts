import { action, observable, when } from "mobx";
import { selectMessageById } from "../../../../sync/queries/messages.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type PostUnseenResult, postUnseenMessage } from "../connection/chat-requests.ts";
import { retryDelayMs } from "../connection/next-step.ts";
import { Outbox } from "./outbox.ts";
import { buildParams, isOnItsWay, isTaken, type PendingSend } from "./pending-send.ts";

/**
 * Brings messages to the service in the order in which they were written, for as long as it takes. The
 * service numbers them as they come, so one that overtakes another stands before it on every device.
 */
export class PatientPost {
  /** Rises when a message begins to wait for others, whose next try then comes at once. */
  @observable private accessor calls = 0;

  constructor(private readonly runtime: AppRuntime) {}

  /** Waits until the service has all that was written before in the thread. */
  async earlierArrived(pending: PendingSend): Promise<void> {
    const { send } = this.runtime;
    await send.recovery;
    const isFree = () => !this.earlierThan(pending) || !send.pendingSends.has(pending.messageId);
    for (let tries = 1; !isFree(); tries++) {
      if (tries === 1) this.hurry(pending.threadId);
      await this.within(retryDelayMs(tries), isFree);
      // Where only sync gets through, no post tells of it.
      const earlier = this.earlierThan(pending);
      if (earlier && (await this.isTaken(earlier))) {
        const current = send.stillPending(earlier.messageId);
        if (current) send.setPending({ ...current, hasArrived: true });
      }
    }
    await this.bringAlong(pending);
  }

  /** Waits for as long as an edit may take the message's place. */
  async unlessReplaced(pending: PendingSend): Promise<void> {
    await when(() => !this.isReplaced(pending));
  }

  /** Null when the message is not to be sent any more. */
  async post(given: PendingSend): Promise<PostUnseenResult | null> {
    const { messageId, threadId } = given;
    const { send } = this.runtime;
    // Sync may not have brought the message that a rerun names, so it comes along.
    const pending = { ...given, rerun: undefined };
    for (let tries = 1; ; tries++) {
      await this.unlessReplaced(pending);
      await this.earlierArrived(pending);
      if (!send.stillPending(messageId)) return null;
      const request = [threadId, buildParams(pending)] as const;
      const session = send.getThread(threadId)?.stream.session;
      const result = await (session?.postUnseen(...request) ??
        postUnseenMessage(this.runtime, ...request));
      // A message that was refused before tells its user that it did not get through.
      if (result.ok || result.rejected || pending.needsPost) return result;
      await this.untilNextTry(tries);
      if (await this.isTaken(pending)) return { ok: true };
    }
  }

  /**
   * Posts what other windows of the user have written before, which they post as well. They may have been
   * closed, or be asleep, so there is no waiting for them.
   */
  private async bringAlong(pending: PendingSend): Promise<void> {
    const { send, session } = this.runtime;
    const outbox = new Outbox(this.runtime, pending.userId);
    const isEarlier = (other: PendingSend) =>
      other.threadId === pending.threadId && other.createdAt < pending.createdAt;
    for (const { messageId } of outbox.all().filter(isEarlier)) {
      for (let tries = 1; !send.pendingSends.has(messageId); tries++) {
        const other = outbox.get(messageId);
        if (!other?.isStored || !isOnItsWay(other) || other.status === "uploading") break;
        if (this.isReplaced(other, outbox.all())) break;
        if (await this.isTaken(other)) break;
        // The next account must not post it.
        if (session.user?.id !== pending.userId) return;
        const params = buildParams({ ...other, rerun: undefined });
        const result = await postUnseenMessage(this.runtime, other.threadId, params);
        // Its own window tells the user of a refusal.
        if (result.ok || result.rejected) break;
        await this.untilNextTry(tries);
      }
    }
  }

  /** Whoever waits for the line tries again now. */
  @action private hurry(threadId: string) {
    this.calls++;
    this.runtime.send.getThread(threadId)?.stream.session.notifyOnline();
  }

  private async untilNextTry(tries: number): Promise<void> {
    const { calls } = this;
    const { server } = this.runtime;
    const wasReachable = server.reachable;
    const isTimely = () => this.calls !== calls || (!wasReachable && server.reachable);
    await this.within(retryDelayMs(tries), isTimely);
  }

  private async within(delayMs: number, condition: () => boolean): Promise<void> {
    await when(condition, { timeout: delayMs }).catch(() => {});
  }

  /** The map may have got those of an earlier page behind a new one. */
  private earlierThan({ messageId, threadId }: PendingSend): PendingSend | undefined {
    const sends = [...this.runtime.send.pendingSends.values()];
    for (const other of sends.sort((a, b) => a.createdAt - b.createdAt)) {
      if (other.messageId === messageId) return undefined;
      if (other.threadId === threadId && isOnItsWay(other) && !this.isReplaced(other)) return other;
    }
    return undefined;
  }

  /** An edit is under way that takes its place. Should that be refused, the message goes on. */
  private isReplaced(
    { messageId }: PendingSend,
    sends = [...this.runtime.send.pendingSends.values()],
  ): boolean {
    return sends.some(
      (other) =>
        other.edit?.cleanupIds.includes(messageId) && (isOnItsWay(other) || other.hasArrived),
    );
  }

  private async isTaken(pending: PendingSend): Promise<boolean> {
    const query = selectMessageById(pending.messageId);
    const [row] = await this.runtime.db.getAll(...query).catch(() => []);
    return isTaken(row, pending);
  }
}
