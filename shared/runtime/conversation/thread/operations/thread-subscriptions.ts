/*
 * Mirrors a thread's subscription rows from the local database into one observable list. `watch`
 * starts the query and returns its disposer, and each result replaces `rows` as a whole.
 */
import { observableRef, runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectThreadSubscriptions } from "../../../../sync/queries/threads.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { Thread } from "../thread.ts";

export interface ThreadSubscription {
  id: string;
  /** "thread.finished" or "terminal.exited". */
  event: string;
  target_id: string;
  label: string | null;
}

/** What the agent has asked to be told of in a thread, oldest first. */
export class ThreadSubscriptions {
  /**
   * Empty until the first result. Observed by reference, so change it by assigning a new array.
   */
  @observableRef accessor rows: readonly ThreadSubscription[] = [];

  constructor(private readonly thread: Thread) {}

  watch(): Disposer {
    // The id is taken once here; a watch doesn't follow the thread to another id.
    const { runtime, threadId } = this.thread;
    const onRows = (rows: SqlRow[]) => {
      this.rows = rows as unknown as ThreadSubscription[];
    };
    return runtime.db.watchQuery(() => selectThreadSubscriptions(threadId), onRows, runInAction);
  }
}
