import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import { textOf } from "../../../../json.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import {
  deleteEmptyThread,
  deleteThread,
  selectThreadById,
} from "../../../../sync/queries/threads.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { createSqlWriter } from "../../../ground/db/sql-writer.ts";
import type { PanePins } from "../../../workspace/tabs/pins/pane-pins.ts";
import { ThreadDrafts } from "../tab/thread-drafts.ts";
import { threadTabConfig } from "../tab/thread-tab-config.ts";
import { shownThreadTitle } from "../thread-title.ts";

const undoMs = 30_000;
/** The offer to undo stays for as long as the pointer or the keyboard is on it. */
const undoPatienceMs = 600_000;

/**
 * The service stops their turns and deletes their messages, once it has heard of it, and makes all of that again
 * when the rows come back.
 */
export async function deleteThreads(
  runtime: AppRuntime,
  threadIds: readonly string[],
): Promise<void> {
  const { session } = runtime;
  const departures = runInAction(() => threadIds.map((threadId) => takeLeave(runtime, threadId)));
  const releasing = setTimeout(() => {
    for (const { release } of departures) release();
  }, undoPatienceMs);
  const rows = await runtime.db.writeTransaction(async (transaction) => {
    const found: SqlRow[] = [];
    for (const threadId of threadIds) {
      found.push(...(await transaction.getAll(...(selectThreadById(threadId) as Statement))));
      for (const deletion of deleteThread(threadId)) await transaction.execute(...deletion);
    }
    return found;
  });
  const [first] = rows;
  if (!first) return;
  const title = shownThreadTitle(textOf(first.title)) || t`Untitled`;
  const count = rows.length;
  const offer = (message: string) => runtime.toast.undo(message, () => void undo(), undoMs);
  const userId = session.user?.id;
  const undo = async () => {
    try {
      // The service would refuse the thread of another account.
      if (session.user?.id !== userId) throw new Error("Another account is open");
      await bringBack(runtime, rows);
    } catch (error) {
      runtime.logger.warn("thread", "Failed to bring threads back", { err: error });
      offer(t`Undo failed`);
      return;
    }
    clearTimeout(releasing);
    runInAction(() => {
      for (const { comeBack } of departures) comeBack();
    });
  };
  offer(count === 1 ? t`Deleted "${title}"` : t`Deleted ${count} chats`);
}

/** Ends the tabs, pins and drafts of a thread. Answers what brings them back, and what gives up the files of its drafts. */
function takeLeave(runtime: AppRuntime, threadId: string) {
  const { panes } = runtime;
  const scope = panes.scopeKey;
  const panesWithIt = panes.all.filter(({ activeTab }) => {
    return activeTab?.type === "thread" && activeTab.threadId === threadId;
  });
  const pins = [...pinsOf(panes.work.tabs.pins, threadId), ...pinsOf(panes.sidebarPins, threadId)];
  runtime.thread.closeEverywhere(threadId);
  const { putBack, release } = new ThreadDrafts(runtime).takeOut(threadId);
  const comeBack = () => {
    putBack();
    if (panes.scopeKey !== scope) return;
    for (const pinAgain of pins) pinAgain();
    for (const { id } of panesWithIt) {
      panes.navigation.openResource({ config: threadTabConfig(threadId), target: id });
    }
  };
  return { comeBack, release };
}

function pinsOf<Config extends { type: string }>(
  list: PanePins<Config>,
  threadId: string,
): (() => void)[] {
  const pins = list.pinnedItems.filter(
    ({ config }) => "threadId" in config && config.threadId === threadId,
  );
  return pins.map((pin) => () => list.add(pin));
}

function bringBack({ db }: AppRuntime, rows: readonly SqlRow[]): Promise<void> {
  return db.writeTransaction(async (transaction) => {
    const { dbInsert } = createSqlWriter((...write) => transaction.execute(...write));
    for (const row of rows) {
      // The main thread with an agent is made anew at once. With messages it stays, and the insert fails.
      await transaction.execute(...deleteEmptyThread(String(row.id)));
      await dbInsert("threads", row);
    }
  });
}
