import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { Statement } from "../../../sync/queries/sql.ts";
import { insertSidebarThread, selectThreadById } from "../../../sync/queries/threads.ts";
import { DEFAULT_THREAD_TITLE } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { toThreadRow } from "../thread/records/thread-row.ts";
import { threadTabConfig } from "../thread/tab/thread-tab-config.ts";
import type { Thread } from "../thread/thread.ts";

/** Where the conversation with the assistant is remembered, for all windows of this device. */
export function ambientThreadIdKey(env: string, userId: string, spaceId: string): string {
  return `ambient.threadId.${env}.${userId}.${spaceId}`;
}

/**
 * The conversation that the voice assistant sends requests to. It opens in the background, and another takes its place
 * once the user has deleted or archived it.
 */
export async function ensureAmbientAskThread(runtime: AppRuntime): Promise<Thread> {
  const { agents, baseStorage, db, env, panes, session, space, thread } = runtime;
  const { openScope } = panes;
  const [userId, spaceId, agent] = [session.user?.id, space.currentSpaceId, agents.spaceAssistant];
  if (!userId || !spaceId || !agent) throw new Error(t`Tovane is still syncing`);
  const key = ambientThreadIdKey(env, userId, spaceId);
  const readRow = async (id: string | null) => {
    const [row] = id ? await db.getAll(...(selectThreadById(id) as Statement)) : [];
    return row;
  };

  let row = await readRow(baseStorage.get(key));
  if (!row || row.archived_at !== null) {
    const id = crypto.randomUUID();
    const named = { id, title: DEFAULT_THREAD_TITLE, spaceId, userId, agentId: agent.id };
    const { modelId } = agent;
    // Before its tab, which closes when it finds no row.
    await writeAll(db, [insertSidebarThread({ ...named, modelId, time: Date.now() })]);
    baseStorage.set(key, id);
    row = await readRow(id);
  }
  const isSameScope = () => openScope === panes.openScope;
  if (!row || !isSameScope()) throw new Error(t`Something went wrong`);

  const config = threadTabConfig(String(row.id), String(row.title));
  const tab =
    thread.findThreadTab(config.threadId) ??
    panes.navigation.openResource({ target: "chat", config, activate: false });
  const opened = await panes.chat.tabs.openThreadContent(tab);
  if (!isSameScope()) throw new Error(t`Something went wrong`);
  runInAction(() => {
    if (opened.threadRow) return;
    // It watches nothing before it is shown, and its row names the model.
    opened.threadRow = toThreadRow(row);
    opened.composer.syncInputConfigFromHierarchy();
  });
  return opened;
}
