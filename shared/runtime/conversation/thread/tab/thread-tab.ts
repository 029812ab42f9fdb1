/*
 * Lets a tab stand for a thread by id and title alone, and joins it to the live thread once
 * bindContent hands one over. From then on reactions carry the thread's row into the tab and open
 * the web pages it requests. Getters prefer the live content and fall back on the thread list or
 * the stored title. navigateToThread puts another thread under the same tab and content, and
 * depends on its order: the old draft is let go before the box is emptied, and the id changes
 * before the new draft is followed.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction } from "mobx";
import { DEFAULT_THREAD_TITLE, isAtWork } from "../../../../types/chat.ts";
import type { PanelRect } from "../../../../types/overlay.ts";
import type { ThreadTabConfig } from "../../../../types/tab-config.ts";
import { deepLinkPath } from "../../../../url/build-deep-link.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { TabIcon } from "../../../ground/icons/tab-icon.ts";
import { fetchCommandCode } from "../../../ground/page/fetch-code.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import { FindBarStore } from "../../../workspace/find/find-bar-store.ts";
import { findCommands } from "../../../workspace/find/find-commands.ts";
import type { ThreadFindStore } from "../../../workspace/find/thread-find-store.ts";
import type { PaletteAction } from "../../../workspace/palette/palette-records.ts";
import type { AgentView } from "../../agents/agent-view.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { MessageRowView } from "../display/messages/message-row-view.ts";
import type { SegmentView } from "../display/messages/segment-views.ts";
import type { ReadingPlace } from "../display/thread-scroll.ts";
import type { MessagingProvider } from "../messaging-provider.ts";
import type { Thread } from "../thread.ts";
import { shownThreadTitle } from "../thread-title.ts";
import {
  type AgentThreadPresentation,
  agentThreadPresentation,
} from "./agent-thread-presentation.ts";
import { ThreadDrafts } from "./thread-drafts.ts";
import { ThreadModeStore } from "./thread-mode-store.ts";
import { threadTabConfig } from "./thread-tab-config.ts";
import { TitleTyping } from "./title-typing.ts";

/** A thread as the panes hold it. Until it is first shown it is only a name, without content. */
export class ThreadTab {
  readonly type = "thread";
  readonly threadMode: ThreadModeStore;
  readonly find = new FindBarStore();
  /** Its code comes when the bar is first opened. */
  @observableRef accessor findStore: ThreadFindStore | null = null;
  /** Set by the pane that draws the thread: where the bar goes when a command opens it. */
  measureFindAnchor?: () => PanelRect | undefined;
  @observable accessor threadId: string;
  @observableRef accessor content: Thread | null = null;
  @observable accessor scrollToMessageId: string | undefined;
  @observable accessor scrollToSegmentId: string | undefined;
  /** Where exactly that message was when the thread was read last. */
  scrollToPlace: ReadingPlace | null = null;
  @observable accessor lastMessageAt: number | undefined;
  @observable accessor parentThreadId: string | null = null;
  @observable accessor visibility = "private";

  /** Stands in for the row's title, and is what the tab is restored with. */
  @observable private accessor storedTitle: string;
  private readonly typing = new TitleTyping();
  private lastRequestedBrowserUrl: string | null = null;
  private stopFollowingDraft: Disposer | undefined;
  private readonly disposers = new Disposers();

  constructor(
    readonly id: string,
    config: ThreadTabConfig,
    private readonly runtime: AppRuntime,
  ) {
    this.threadId = config.threadId;
    this.storedTitle = config.title ?? DEFAULT_THREAD_TITLE;
    // There is no content yet, so this just notes the target; bindContent prepares it later.
    this.scrollTo(config);
    // Both listeners look up the content when they are called, so a mode set before bindContent
    // reaches no composer.
    this.threadMode = new ThreadModeStore(runtime, {
      onSet: (mode) => this.content?.composer.input.setModeFromPeer(mode),
      onLoad: (mode) => this.content?.composer.input.loadMode(mode),
    });
  }

  /**
   * Meant to run once for a tab, since each call adds its own reactions. The first reaction fires
   * at once, so a row that is already there is taken over before this returns.
   */
  @action bindContent(thread: Thread) {
    this.content = thread;
    thread.tabId = this.id;
    thread.composer.input.configure({
      onModeChange: (mode) => this.threadMode.setMode(this.threadId, mode),
    });
    this.prepareOpenTarget();
    // The row has not been read yet. ThreadDrafts asks isIncognitoThread anew each time it stores,
    // so a visibility that comes right afterwards still counts.
    this.followDraft(thread);
    // The field is read at disposal, not now, because navigateToThread puts a new disposer into
    // it.
    this.disposers.add(
      () => this.stopFollowingDraft?.(),
      reaction(
        () => thread.threadRow,
        (row) => row && this.syncFromRow(row),
        { fireImmediately: true },
      ),
      reaction(
        () => thread.operations.requestedBrowserUrl,
        (url) => this.openRequestedBrowserUrl(url),
      ),
    );
  }

  /**
   * Ending the disposers also ends the draft's following, which hands dictations still under way
   * to the stored draft, unless the thread is incognito.
   */
  dispose() {
    this.closeFind();
    this.findStore?.dispose();
    this.disposers.dispose();
    this.typing.stop();
  }

  /**
   * Uses the stored title, not the shown one, so that a translated "Untitled" is not saved as the
   * thread's name.
   */
  get config(): ThreadTabConfig {
    return threadTabConfig(this.threadId, this.storedTitle);
  }

  @computed get title(): string {
    // The row that a suspended thread holds is the one it saw last.
    const rowTitle = this.content?.isActiveTab && this.content.threadRow?.title;
    // An empty title counts as none: with "" in the row and "Trip" in the list, the tab shows
    // "Trip".
    const title = rowTitle || this.listItem?.title || this.storedTitle;
    return shownThreadTitle(title) || t`Untitled`;
  }

  /**
   * Typing may begin with an empty text, which must show as it is; null alone means that nothing
   * is being typed.
   */
  get displayedTitle(): string {
    return this.typing.text ?? this.title;
  }

  get displayTitle(): string {
    return this.parentThreadId ? `↳ ${this.displayedTitle}` : this.displayedTitle;
  }

  get isTyping(): boolean {
    return this.typing.text !== null;
  }

  get tabSubtitle(): string {
    return t`Thread`;
  }

  get tabIcon(): TabIcon {
    return { kind: "thread-dot", isStreaming: this.isStreaming, isUnread: this.isUnread };
  }

  get largeTabIcon(): TabIcon {
    return { kind: "thread-chat", isStreaming: this.isStreaming, isUnread: this.isUnread };
  }

  /**
   * A suspended thread's own turn status is passed over, and the status in the list decides.
   */
  @computed get isStreaming(): boolean {
    if (this.content?.isActiveTab) return this.content.display.turnStatus.isGenerating;
    return isAtWork(this.listItem?.status);
  }

  get hasStreamEnded(): boolean {
    return this.content?.stream.state.hasStreamEnded ?? false;
  }

  @computed get isUnread(): boolean {
    return this.runtime.unread.isUnread(this.threadId, this.lastMessageAt);
  }

  @computed get agent(): AgentView | null {
    return this.runtime.agents.agentById(
      this.content?.threadRow?.agent_id ?? this.listItem?.agentId,
    );
  }

  @computed get isAgentMainConversation(): boolean {
    return this.content?.threadRow?.is_main ?? this.listItem?.isMain ?? false;
  }

  @computed get messagingProvider(): MessagingProvider | null {
    return this.content?.channel.provider ?? this.listItem?.messagingProvider ?? null;
  }

  @computed get presentation(): AgentThreadPresentation | null {
    const { agent, title, isAgentMainConversation, parentThreadId } = this;
    return (
      agent && agentThreadPresentation(agent, title, isAgentMainConversation, !!parentThreadId)
    );
  }

  /**
   * False as long as nothing is known, so a thread that is still loading does not pass for an
   * empty one.
   */
  @computed get isEmptyConversation(): boolean {
    if (!this.content) return false;
    const { display, history, submitStarted, view } = this.content;
    // Either source is enough: the list's word, or a loaded history without anything from the
    // server.
    const isKnownEmpty =
      this.runtime.thread.list.contentState(this.threadId) === "empty" ||
      (history.hydrated && !history.hasServerContent);
    // A message on its way ends the emptiness before it is visible.
    if (!isKnownEmpty || submitStarted || display.turnStatus.isAnyStreaming) return false;
    return view.visibleMessages.length === 0;
  }

  get activeEditMessageId(): string | null {
    return this.content?.composer.editingMessageId ?? null;
  }

  get activeEditStore(): ComposerInput | undefined {
    const messageId = this.activeEditMessageId;
    return messageId ? this.content?.composer.editInputs.get(messageId) : undefined;
  }

  /**
   * While a sent message is being edited, the box of that edit takes the place of the thread's
   * own.
   */
  get composerStore(): ComposerInput | undefined {
    return this.activeEditStore ?? this.content?.composer.input;
  }

  get composerOnlyMode(): boolean {
    return this.activeEditMessageId !== null;
  }

  /**
   * With the pill shown this reads like "Ask · model name", otherwise just the model. It is null
   * until there is a composer to take the model from.
   */
  get chatConfigurationLabel(): string | null {
    if (!this.composerStore) return null;
    const model = this.runtime.modelPreferences.currentModelLabel(this.composerStore.modelId);
    return this.threadMode.showModePill ? `${this.threadMode.displayLabel} · ${model}` : model;
  }

  get isIncognitoThread(): boolean {
    return this.visibility === "incognito";
  }

  get shareableDeepLink(): string | null {
    return this.threadId && !this.isIncognitoThread ? deepLinkPath.thread(this.threadId) : null;
  }

  messageViewFor(messageId: string): MessageRowView | null {
    return this.content?.display.rowViewFor(messageId, this.highlightsFor(messageId)) ?? null;
  }

  segmentViewFor(messageId: string, index: number): SegmentView | null {
    return (
      this.content?.display.segmentViewFor(messageId, index, this.highlightsFor(messageId)) ?? null
    );
  }

  get actions(): PaletteAction[] {
    return findCommands({
      idPrefix: "thread",
      startLabel: t`Find in thread`,
      find: this.find,
      canStart: () => this.content?.takesKeys ?? false,
      // Measured at the moment of opening, as the pane sets the function later and may have moved
      // since.
      onStart: () => this.openFind(this.measureFindAnchor?.()),
      onEnd: () => this.closeFind(),
    });
  }

  /**
   * The bar opens without waiting for the store's code; loadFindStore connects the two when it
   * arrives.
   */
  openFind(anchor?: PanelRect) {
    if (!this.findStore) void this.loadFindStore();
    this.runtime.findOverlay.openBar(this, anchor);
  }

  closeFind() {
    this.runtime.findOverlay.closeBar(this);
  }

  /**
   * The overlay serves whichever target is active, so a tab must not move a bar that belongs to
   * another.
   */
  repositionFind(anchor: PanelRect) {
    const { findOverlay } = this.runtime;
    if (findOverlay.activeTarget === this) findOverlay.reposition(anchor);
  }

  /** Opens the child thread or the terminal that a notice tells of. */
  openSystemNotification(messageId: string) {
    const { computerSettings, panes, terminal, terminalSessionCache } = this.runtime;
    const target = this.messageViewFor(messageId)?.notificationTarget;
    if (target?.kind === "thread") {
      const config = threadTabConfig(target.threadId, target.title ?? t`Thread`);
      panes.navigation.openResource({ config });
    } else if (target) {
      const session = terminalSessionCache.get(target.sessionId);
      // A session that is not in the cache cannot be reattached, and the notice then opens
      // nothing.
      if (!session) return;
      const computerLabel =
        computerSettings.computerLabelMap.get(session.computerId) ?? t`Terminal`;
      terminal.reattachSession({ ...session, id: target.sessionId, computerLabel });
    }
  }

  /** The title that a new thread gets from its first reply is typed in; any other stands at once. */
  @action setTitle(title: string) {
    const previous = this.storedTitle;
    if (title === previous) return;
    this.storedTitle = title;
    // Both conditions are needed: a thread that is renamed later, or gets its first title while
    // idle, shows it without typing. Stopping also ends a typing that would go on showing the
    // older title.
    if (previous === DEFAULT_THREAD_TITLE && this.isStreaming) this.typing.start(title);
    else this.typing.stop();
  }

  /**
   * Runs at binding and again whenever the row changes.
   */
  @action syncFromRow(row: TabRow) {
    if (row.title) this.setTitle(row.title);
    // A row without a time keeps the known one, whereas the parent and the visibility below fall
    // back to their defaults.
    this.lastMessageAt = row.last_message_at ?? this.lastMessageAt;
    this.parentThreadId = row.parent_thread_id ?? null;
    this.visibility = row.visibility ?? "private";
    this.threadMode.loadFromRow(row.mode);
  }

  /**
   * Called with an empty object, it clears the target. The exact place belongs to the earlier
   * target, so it goes in either case.
   */
  @action scrollTo({ scrollToMessageId, scrollToSegmentId }: Partial<ThreadTabConfig>) {
    this.scrollToMessageId = scrollToMessageId;
    this.scrollToSegmentId = scrollToSegmentId;
    this.scrollToPlace = null;
    this.prepareOpenTarget();
  }

  cancelStreaming() {
    void this.content?.stream.cancel();
  }

  /** The address comes from the agent, so nothing but a web page is opened. */
  openRequestedBrowserUrl(url: string | null | undefined) {
    if (!url || url === this.lastRequestedBrowserUrl || !/^https?:\/\//i.test(url)) return;
    this.lastRequestedBrowserUrl = url;
    void this.runtime.panes.navigation.smartOpenUrl(url);
  }

  /**
   * Going to the present thread or to an empty id does nothing; a tab that has not been bound
   * throws.
   */
  @action navigateToThread(threadId: string) {
    const { content } = this;
    if (!threadId || threadId === this.threadId) return;
    if (!content) throw new Error("Thread tab has no content");
    // The new title is looked up before anything of the old thread is given up.
    this.storedTitle = this.runtime.thread.list.requireThreadTitle(threadId);
    this.closeFind();
    this.scrollTo({});
    this.typing.stop();
    // Without this, syncFromRow would keep the old thread's time when the new row has none, and
    // isUnread would judge by it.
    this.lastMessageAt = undefined;
    // The draft stays with the thread that it was written for.
    this.stopFollowingDraft?.();
    content.suspend();
    content.clear();
    // This has to come before followDraft, which finds the stored draft by the tab's thread id.
    this.threadId = threadId;
    // The old draft is no longer followed, so emptying the box leaves it stored. Without the
    // reset, a thread that has no draft would take over the text of the one before.
    content.composer.input.reset();
    this.followDraft(content);
    content.resume();
  }

  clear() {
    this.content?.clear();
  }

  /** What has been typed into the bar meanwhile is searched then. */
  private async loadFindStore(): Promise<void> {
    // Importing inside the function puts off loading the code until a bar is opened.
    const load = () => import("../../../workspace/find/thread-find-store.ts");
    const code = await fetchCommandCode(this.runtime, load);
    // Things may have changed during the wait: the bar may be closed again, or a second opening
    // may have set the store first. Two quick openings start two loads, and the later one ends
    // here.
    if (!code || !this.content || !this.find.open || this.findStore) return;
    this.setFindStore(new code.ThreadFindStore(this.content, this.find));
  }

  @action private setFindStore(store: ThreadFindStore) {
    this.findStore = store;
    store.install();
  }

  private get listItem() {
    return this.runtime.thread.list.itemOf(this.threadId);
  }

  private highlightsFor(messageId: string) {
    return this.findStore?.highlightsFor(messageId);
  }

  private followDraft({ composer }: Thread) {
    // A new ThreadDrafts each time takes the user id from the session as it is now.
    this.stopFollowingDraft = new ThreadDrafts(this.runtime).follow(this, composer);
  }

  /**
   * Without a message id or content this does nothing, which is why both scrollTo and bindContent
   * call it: whichever comes second finds both.
   */
  private prepareOpenTarget() {
    const { scrollToMessageId: messageId, scrollToSegmentId: segmentId = null } = this;
    if (messageId) void this.content?.history.prepareOpenTarget({ messageId, segmentId });
  }
}

/** The columns of a thread that its tab reads. */
interface TabRow {
  /**
   * An empty, null or absent title leaves the tab's title as it is.
   */
  title?: string | null;
  last_message_at?: number | null;
  parent_thread_id?: string | null;
  visibility?: string | null;
  /**
   * Any value may stand here, as ThreadModeStore normalizes it before use.
   */
  mode?: string | null;
}
