import { action, runInAction } from "mobx";
import type { ThreadTab } from "../../../conversation/thread/tab/thread-tab.ts";
import { TabLifecycleSubject } from "./tab-lifecycle-subject.ts";
import type { TabSignals } from "./tab-signals.ts";

/** Of a thread, and of each of its messages that are loaded. */
const threadKB = 5000;
const messageKB = 20;

/** A thread in a tab. Unloaded, it is as dormant as one that was not opened since the start. */
export class ThreadTabLifecycleSubject extends TabLifecycleSubject {
  readonly kind = "thread";
  readonly hasNativeView = false;

  override get threadId(): string | null {
    return this.tab?.threadId ?? null;
  }

  collectSignals(): TabSignals {
    const { pinned: isPinned, runtime, tab } = this;
    const { content, composerStore: input } = tab ?? {};
    return {
      isPinned,
      isAudible: Boolean(content?.display.scroll.playing),
      recentlyAudibleUntil: null,
      hasFormInput: Boolean(input?.text),
      hasUnsavedChanges: input?.hasContent ?? false,
      isStreaming: content?.display.turnStatus.isAnyStreaming ?? false,
      // A dictation ends with its view.
      isCapturingMedia: runtime.audio.isActiveRecordingOwner(tab?.threadId ?? ""),
      estimatedMemoryKB: content ? threadKB + messageKB * content.view.visibleMessages.length : 0,
    };
  }

  protected async doFreeze(): Promise<void> {
    this.tab?.content?.suspend();
  }

  protected async doUnfreeze(): Promise<void> {
    this.wake();
  }

  protected async doDiscard(): Promise<boolean> {
    const { store, tab } = this;
    if (!store || !tab) return true;
    runInAction(() => store.dormantTabIds.add(tab.id));
    // Its view tells where it was read, as it goes.
    await new Promise((resolve) => setTimeout(resolve));
    if (this.isRecalled) {
      this.wake();
      return false;
    }
    unload(tab);
    await this.runtime.thread.localMessageCacheEvictor.evictThread(tab.threadId);
    return true;
  }

  protected async doRestore(): Promise<void> {
    this.wake();
  }

  /** Only the active thread watches anything. */
  private wake() {
    const { store, tab } = this;
    if (tab && store?.activeTab === tab) store.select(tab);
  }

  private get store() {
    return this.runtime.panes.getTabStoreByTabId(this.id);
  }

  private get tab(): ThreadTab | undefined {
    return this.store?.threadTabs.find(({ id }) => id === this.id);
  }
}

/** Leaves its name, and where it was read. Drafts are kept apart from it. */
const unload = action((tab: ThreadTab) => {
  const { content } = tab;
  if (!content) return;
  const { blocks, scroll } = content.display;
  const { place } = scroll;
  const row = blocks.visibleRenderBlocks.find(({ key }) => key === place?.key);
  tab.dispose();
  content.close();
  tab.content = tab.findStore = null;
  tab.scrollTo({ scrollToMessageId: row?.messageId });
  tab.scrollToPlace = place;
});
