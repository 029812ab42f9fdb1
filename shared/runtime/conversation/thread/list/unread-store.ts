/*
 * Keeps up to when the user has read each thread, and derives from that which threads are unread.
 * Rows of the local database come in through the watcher that init starts, and each delivery
 * replaces the whole map. A mark goes the other way: it changes the map at once, then writes the
 * row in the background, where a failure is only logged.
 */
import { action, computed, observable } from "mobx";
import { deterministicUuid } from "../../../../sync/deterministic-uuid.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectThreadUserState, selectThreadUserStates } from "../../../../sync/queries/threads.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { createSqlWriter } from "../../../ground/db/sql-writer.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import { watchUserRows } from "../../../ground/sync/watch-user-rows.ts";

type ReadState = { id: string; thread_id: string; last_read_at: number | null };

/** Up to when the user has read each thread of the open space, on any device. */
export class UnreadStore implements RuntimeModule {
  /**
   * Keyed by thread_id, not by the row's own id. Values are not made observable, so a change has
   * to set a new entry: observers would not notice a field changed in place.
   */
  readonly threadState = observable.map<string, ReadState>({}, { deep: false });
  @observable accessor hasSynced = false;

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      watchUserRows(this.runtime, selectThreadUserStates, {
        onRows: (rows) => this.syncRows(rows),
        forget: () => {
          this.threadState.clear();
          this.hasSynced = false;
        },
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @computed get unreadCount(): number {
    const { threads } = this.runtime.thread.list;
    return threads.filter(({ id, lastMessageAt }) => this.isUnread(id, lastMessageAt)).length;
  }

  isUnread(threadId: string, lastMessageAt: number | null | undefined): boolean {
    // A thread without a state counts as read at 0, so before the first rows each thread with a
    // message would show as unread.
    if (!lastMessageAt || !this.hasSynced) return false;
    return lastMessageAt > this.lastReadAt(threadId);
  }

  @action markRead(threadId: string, lastMessageAt?: number | null) {
    const userId = this.runtime.session.user?.id;
    const spaceId = this.runtime.space.currentSpaceId;
    if (!userId || !spaceId) return;
    // Read at 500 with a last message at 400 writes nothing. Without a message time the mark goes
    // on, and counts up to now.
    if (lastMessageAt && this.lastReadAt(threadId) >= lastMessageAt) return;
    const state = {
      id: this.threadState.get(threadId)?.id ?? deterministicUuid(threadId, userId),
      thread_id: threadId,
      // The service's clock may be ahead of this device's.
      last_read_at: Math.max(Date.now(), lastMessageAt ?? 0),
    };
    // With this device at 1000 and the message at 1200, the state says 1200, and isUnread finds
    // 1200 > 1200 false.
    this.threadState.set(threadId, state);
    this.persist(state, spaceId, userId).catch((err) =>
      this.runtime.logger.warn("unread", "Failed to persist thread user state", { err, threadId }),
    );
  }

  @action syncRows(rows: readonly SqlRow[]) {
    this.threadState.replace(rows.map((row) => [row.thread_id, row] as [string, ReadState]));
    this.hasSynced = true;
  }

  private lastReadAt(threadId: string): number {
    return this.threadState.get(threadId)?.last_read_at ?? 0;
  }

  /** Looks and writes in one transaction: the next mark may come before this one has made the row. */
  private persist(state: ReadState, spaceId: string, userId: string): Promise<unknown> {
    return this.runtime.db.writeTransaction(async (transaction) => {
      const { dbInsert, dbUpdate } = createSqlWriter((...write) => transaction.execute(...write));
      // The map cannot tell whether there is a row, since markRead has already put the new state
      // there.
      const [row] = await transaction.getAll(...selectThreadUserState(state.thread_id, userId));
      const { last_read_at } = state;
      return row
        ? dbUpdate("thread_user_state", { last_read_at }, "id = ?", [String(row.id)])
        : dbInsert("thread_user_state", { ...state, space_id: spaceId, user_id: userId });
    });
  }
}
