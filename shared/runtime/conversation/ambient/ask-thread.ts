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

function keyOf({ env, session, space }: AppRuntime): string | null {
  const [userId, spaceId] = [session.user?.id, space.currentSpaceId];
  return userId && spaceId ? ambientThreadIdKey(env, userId, spaceId) : null;
}

export function keptAskThread(runtime: AppRuntime): string | null {
  const key = keyOf(runtime);
  return key && runtime.baseStorage.get(key);
}

export function keepAskThread(runtime: AppRuntime, threadId: string) {
  const key = keyOf(runtime);
  if (key) runtime.baseStorage.set(key, threadId);
}

export function forgetAskThread(runtime: AppRuntime) {
  const key = keyOf(runtime);
  if (key) runtime.baseStorage.remove(key);
}

/**
 * The conversation that the voice assistant sends requests to. Another takes its place once the user has deleted or
 * archived it.
 */
export async function ensureAmbientAskThread(runtime: AppRuntime): Promise<Thread> {
  const { agents, db, session, space } = runtime;
  const [userId, spaceId, agent] = [session.user?.id, space.currentSpaceId, agents.spaceAssistant];
  if (!userId || !spaceId || !agent) throw new Error(t`Tovane is still syncing`);
  const keptId = keptAskThread(runtime);
  const kept = keptId && (await openThreadInBackground(runtime, keptId));
  if (kept) return kept;

  const id = crypto.randomUUID();
  const { id: agentId, modelId } = agent;
  const named = { id, title: DEFAULT_THREAD_TITLE, spaceId, userId, agentId, modelId };
  // Before its tab, which closes when it finds no row.
  await writeAll(db, [insertSidebarThread({ ...named, time: Date.now() })]);
  keepAskThread(runtime, id);
  const thread = await openThreadInBackground(runtime, id);
  if (!thread) throw new Error(t`Something went wrong`);
  return thread;
}

/** Leaves the user where they are. Null for a thread that has gone. */
export async function openThreadInBackground(
  runtime: AppRuntime,
  threadId: string,
): Promise<Thread | null> {
  const { db, panes, thread } = runtime;
  const { openScope } = panes;
  const [row] = await db.getAll(...(selectThreadById(threadId) as Statement));
  if (!row || row.archived_at !== null) return null;
  await panes.chat.tabs.threadContents.load();
  if (openScope !== panes.openScope) throw new Error(t`Something went wrong`);
  return runInAction(() => {
    const config = threadTabConfig(threadId, String(row.title));
    const tab =
      thread.findThreadTab(threadId) ??
      panes.navigation.openResource({ target: "chat", config, activate: false });
    const opened = panes.chat.tabs.threadContents.open(tab);
    if (!opened.threadRow) {
      // It watches nothing before it is shown, and its row names the model.
      opened.threadRow = toThreadRow(row);
      opened.streamIntent = opened.threadRow.desired_stream;
      opened.composer.syncInputConfigFromHierarchy();
    }
    // Once it is shown, what was sent from here finds its place by the pages of its turns.
    opened.history.setTurnBounds(row);
    return opened;
  });
}
