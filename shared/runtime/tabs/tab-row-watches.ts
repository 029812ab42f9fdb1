import { compareStructural, reaction } from "mobx";
import type { Statement } from "../../sync/queries/sql.ts";
import { selectThreadTitle } from "../../sync/queries/threads.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";
import { watchRowById } from "../sync/watch-row-by-id.ts";
import type { TabsStore } from "./tabs-store.ts";

/** Keeps the tabs in step with the rows of their threads, also suspended ones, and closes those whose row is gone. */
export function watchTabRows(runtime: AppRuntime, store: TabsStore, spaceId: string): Disposer {
  const watches = new Map<string, Disposer>();
  const follow = (threadIds: string[]) => {
    for (const [threadId, stop] of watches) {
      if (threadIds.includes(threadId)) continue;
      watches.delete(threadId);
      stop();
    }
    for (const threadId of threadIds) {
      if (!watches.has(threadId)) watches.set(threadId, watchThread(threadId));
    }
  };

  function watchThread(threadId: string): Disposer {
    const row = watchRowById(runtime, "threads", threadId, {
      scope: () => ({ type: "space", id: spaceId }),
      onRows: ([columns]) => columns && store.getThreadTab(threadId)?.syncFromRow(columns),
    });
    const isMissing = () =>
      row.local === "empty" && row.remote === "ready" && runtime.syncStatus.hasSynced;
    const stopChecking = reaction(isMissing, async () => {
      if (!isMissing()) return;
      // A live query tells of a row a moment after the service has said that all is there.
      const query = selectThreadTitle(threadId) as Statement;
      const rows = await runtime.db.getAll(...query).catch(() => null);
      if (rows?.length !== 0 || !isMissing() || !watches.has(threadId)) return;
      runtime.thread.forgetThread(threadId);
    });
    return () => {
      stopChecking();
      row.dispose();
    };
  }

  const stopFollowing = reaction(() => store.tabs.map((tab) => tab.threadId), follow, {
    fireImmediately: true,
    equals: compareStructural,
  });
  return () => {
    stopFollowing();
    follow([]);
  };
}
