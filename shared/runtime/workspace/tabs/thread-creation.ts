import type { Statement } from "../../../sync/queries/sql.ts";
import { insertThread, type NewThread } from "../../../sync/queries/threads.ts";
import type { ThreadTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ComposerInput } from "../../conversation/composer/composer-input.ts";
import { trimMessage } from "../../conversation/composer/trim-message.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import type { TabsStore } from "./tabs-store.ts";
import { type ThreadRequest, threadRequestOf } from "./thread-request.ts";

interface Steps {
  /** Write the thread's row. */
  statements(thread: NewThread): Statement[];
  open(config: ThreadTabConfig): ThreadTab;
}

/**
 * Makes a thread with the space's assistant and sends its first message. The tab opens once the row
 * is written: until then a failure leaves the message where it was typed, and no watch takes the
 * thread for deleted. From then on a failure leaves it in the thread's own box.
 */
export async function createThread(
  runtime: AppRuntime,
  store: TabsStore,
  request: ThreadRequest,
  { statements, open }: Steps,
): Promise<ThreadTab> {
  const { agents, db, session, space } = runtime;
  const { threadId, title, modelId, mode } = request;
  const [agentId, spaceId] = [agents.spaceAssistant?.id, space.currentSpaceId];
  const [userId, scope] = [session.user?.id, store.storageScopeKey];
  if (!agentId || !spaceId || !userId) {
    throw new Error("Space assistant is not available yet; cannot create a thread");
  }
  const row = { id: threadId, title, spaceId, userId, agentId, modelId, time: Date.now() };
  await Promise.all([writeAll(db, statements(row)), store.threadContents.load()]);
  if (store.threadContents.loadError) throw store.threadContents.loadError;
  if (scope !== store.storageScopeKey) throw new Error("The space changed before the message went");

  const tab = open({ type: "thread", threadId, title });
  const input = tab.content?.composer.input;
  input?.setup({ text: request.message, files: request.files });
  if (modelId) input?.setModelId(modelId);
  if (mode && request.modeExplicit) tab.threadMode.setMode(threadId, mode);
  if (!(await tab.content?.startTurn())) throw new Error("The message was not sent");
  return tab;
}

/** A thread that the sidebar does not list. It takes the place of a new tab, if one is named. */
export function createThreadInList(
  runtime: AppRuntime,
  store: TabsStore,
  request: ThreadRequest,
  newTabId?: string,
): Promise<ThreadTab> {
  const { threadId, title, mode, visibility } = request;
  return createThread(runtime, store, request, {
    statements: (thread) => [insertThread({ ...thread, mode, visibility })],
    open: (config) =>
      (newTabId && store.convertNewTabToThread(newTabId, threadId, title)) || store.openTab(config),
  });
}

/** Undefined when there is nothing to send, or nobody to send it as. The input is emptied last. */
export async function createThreadFromInput(
  runtime: AppRuntime,
  store: TabsStore,
  input: ComposerInput,
  options: { message?: string; title?: string },
): Promise<ThreadTab | undefined> {
  const { incognito, session, space } = runtime;
  const message = trimMessage(options.message ?? input.submitText);
  if (!message || !session.requireAuth() || !space.currentSpaceId) return undefined;
  const visibility = incognito.enabled ? "incognito" : "private";
  const request = { ...threadRequestOf(input, options.title), message, visibility } as const;
  const tab = await createThreadInList(runtime, store, request);
  input.reset();
  if (visibility === "incognito") incognito.setEnabled(false);
  return tab;
}
