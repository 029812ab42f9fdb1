import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { createSqlWriter } from "../../ground/db/sql-writer.ts";
import { fetchCommandCode } from "../../ground/page/fetch-code.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { lateCode, loadLateCode } from "../../load-late-code.ts";
import { FileUrlCache } from "./list/file-url-cache.ts";
import { MainThreadWatcher } from "./list/main-thread-watcher.ts";
import { PinnedPlaces } from "./list/pinned-places.ts";
import { ThreadList } from "./list/thread-list.ts";
import type { ThreadListItem } from "./list/thread-list-item.ts";
import { type ThreadMenuAction, type ThreadMenuItem, threadMenuItems } from "./list/thread-menu.ts";
import { ThreadSelection } from "./list/thread-selection.ts";
import { LocalMessageCacheEvictor } from "./mirror/local-message-cache-evictor.ts";
import type { ThreadStream } from "./stream/thread-stream.ts";
import type { ThreadTab } from "./tab/thread-tab.ts";
import { threadTabConfig } from "./tab/thread-tab-config.ts";

/** The threads as a collection, and what can be done to one without opening it. */
export class ThreadStore implements RuntimeModule {
  readonly list: ThreadList;
  readonly main: MainThreadWatcher;
  readonly localMessageCacheEvictor: LocalMessageCacheEvictor;
  readonly fileUrls = new FileUrlCache((spaceId, path) => this.fetchFileUrl(spaceId, path));
  readonly actions = new ThreadSelection();
  readonly chat = {
    stopStreaming: (
      thread: { stream: ThreadStream },
      _threadId: string,
      ...options: Parameters<ThreadStream["cancel"]>
    ) => thread.stream.cancel(...options),
  };

  private readonly pinnedPlaces: PinnedPlaces;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.pinnedPlaces = new PinnedPlaces(runtime);
    this.list = new ThreadList(runtime);
    this.main = new MainThreadWatcher(runtime);
    this.localMessageCacheEvictor = new LocalMessageCacheEvictor(runtime);
  }

  init() {
    const { session, space } = this.runtime;
    this.list.init();
    this.pinnedPlaces.init();
    this.main.init();
    this.localMessageCacheEvictor.init();
    this.disposers.add(
      reaction(
        () => `${space.currentSpaceId}:${session.user?.id}`,
        () => {
          // A path names a file only within its space.
          this.fileUrls.invalidate();
          this.actions.clearSelection();
        },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.localMessageCacheEvictor.close();
    this.main.close();
    this.pinnedPlaces.close();
    this.list.close();
  }

  async renameThread(threadId: string, title: string): Promise<void> {
    this.findThreadTab(threadId)?.setTitle(title);
    await this.runtime.db.update("threads", { title }, "id = ?", [threadId]);
  }

  async promptRename(threadId: string, currentTitle: string): Promise<void> {
    const title = (await this.runtime.prompt(t`Rename thread`, "", currentTitle))?.trim();
    // Somebody else may have given it another name meanwhile.
    if (title && title !== currentTitle) await this.renameThread(threadId, title);
  }

  deleteThread(threadId: string): Promise<void> {
    return this.batchDeleteThreads([threadId]);
  }

  async batchDeleteThreads(threadIds: readonly string[]): Promise<void> {
    const code = lateCode() ?? (await fetchCommandCode(this.runtime, loadLateCode));
    await code?.deleteThreads(this.runtime, threadIds);
  }

  /** Ends the tabs and pins of a thread that is gone. */
  closeEverywhere(threadId: string) {
    for (const store of this.runtime.panes.tabStores) {
      const tab = store.getThreadTab(threadId);
      if (tab) store.closeTab(tab.id, { force: true, isGone: true });
    }
    for (const pins of this.runtime.panes.pinLists) {
      const pin = pins.pinnedItems.find(
        ({ config }) => config.type === "thread" && config.threadId === threadId,
      );
      if (pin) pins.unpin(pin.id);
    }
    this.runtime.recents.forgetThread(threadId);
  }

  deleteMessage(messageId: string): Promise<void> {
    return this.runtime.db.writeTransaction(async (transaction) => {
      const { dbDelete } = createSqlWriter((...write) => transaction.execute(...write));
      await dbDelete("segments", "message_id = ?", [messageId]);
      await dbDelete("messages", "id = ?", [messageId]);
    });
  }

  async setThreadArchived(threadId: string, archive: boolean, title: string): Promise<void> {
    if (archive && this.isThreadPinned(threadId, title)) this.togglePinThread(threadId, title);
    const archived_at = archive ? Date.now() : null;
    await this.runtime.db.update("threads", { archived_at }, "id = ?", [threadId]);
  }

  pinThread(threadId: string, title: string) {
    this.pins.pinConfig(threadTabConfig(threadId, title), title || t`Untitled`);
  }

  togglePinThread(threadId: string, title: string) {
    this.pins.togglePinConfig(threadTabConfig(threadId, title), title || t`Untitled`);
  }

  isThreadPinned(threadId: string, title: string): boolean {
    return this.pins.isConfigPinned(threadTabConfig(threadId, title));
  }

  async copyThreadName(name: string): Promise<void> {
    await this.runtime.copyToClipboard(name || t`Untitled`, t`Copied`);
  }

  async copyThreadId(threadId: string): Promise<void> {
    await this.runtime.copyToClipboard(threadId, t`Copied ID`);
  }

  contextMenuItems({ id, agentId, isMain, archivedAt }: ThreadListItem): ThreadMenuItem[] {
    return threadMenuItems({
      isAgentMain: agentId !== null && isMain,
      isArchived: archivedAt !== null,
      isPinned: this.pins.isThreadPromoted(id),
      isProtectedAgent: this.runtime.agents.agentById(agentId)?.kind === "space_assistant",
    });
  }

  /** Asks the user itself where the action needs an answer, and says when it has failed. */
  runContextMenuAction(item: ThreadListItem, action: ThreadMenuAction) {
    this.perform(item, action).catch((err) => {
      this.runtime.logger.warn("thread", `Menu action "${action}" failed`, { err });
      this.runtime.toast.error(t`Something went wrong`);
    });
  }

  async fetchSystemPrompt(threadId: string): Promise<string> {
    const response = await this.runtime.api.rpc.get("/chat/system-prompt/:threadId", {
      param: { threadId },
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return ((await response.json()) as { systemPrompt: string }).systemPrompt;
  }

  findThreadTab(threadId: string): ThreadTab | undefined {
    return this.runtime.panes.tabStores.map((store) => store.getThreadTab(threadId)).find(Boolean);
  }

  /** An address in this page: an image element could not send the token that the service wants. */
  fetchFileUrl(spaceId: string, path: string): Promise<string | null> {
    return this.runtime.files.resolveFileUrl(spaceId, path);
  }

  private get pins() {
    return this.runtime.panes.sidebarPins;
  }

  private async perform(item: ThreadListItem, action: ThreadMenuAction): Promise<unknown> {
    const { agents, panes } = this.runtime;
    const { id, agentId } = item;
    const title = item.title ?? t`Untitled`;
    switch (action) {
      case "toggle-pin":
        return this.togglePinThread(id, title);
      case "open-work":
        return panes.navigation.openResource({
          target: "work",
          config: threadTabConfig(id, item.title),
        });
      case "toggle-archive":
        return item.archivedAt === null
          ? this.archive(id, title)
          : this.setThreadArchived(id, false, title);
      case "copy":
        return this.copyThreadName(title);
      case "rename":
        return this.promptRename(id, item.title ?? "");
      case "delete":
        return this.deleteThread(id);
      case "new-agent-conversation":
        return agentId && agents.createConversation(agentId);
      case "edit-agent":
        return agentId && agents.openProfile(agentId);
      case "delete-agent":
        return agentId && agents.deletion.request(agentId);
    }
  }

  /** No list shows it from then on, so this is the moment to take that back. */
  private async archive(id: string, title: string): Promise<void> {
    await this.setThreadArchived(id, true, title);
    this.runtime.toast.undo(t`Archived "${title}"`, () => {
      void this.setThreadArchived(id, false, title);
    });
  }
}
