import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import type { StreamIntent, ThreadStatus } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { TurnChangesStore } from "../changes/turn-changes-store.ts";
import { ComposerInput } from "../composer/composer-input.ts";
import type { StartTurnOptions } from "../composer/composer-thread.ts";
import { ThreadComposer } from "../composer/thread-composer.ts";
import { ThreadDisplay } from "./display/thread-display.ts";
import { ThreadHistory } from "./history/thread-history.ts";
import { ThreadLifecycle } from "./lifecycle/thread-lifecycle.ts";
import { FileReview } from "./operations/file-review.ts";
import { ThreadOperations } from "./operations/thread-operations.ts";
import { ThreadSubscriptions } from "./operations/thread-subscriptions.ts";
import type { ThreadRow } from "./records/thread-row.ts";
import { ThreadStream } from "./stream/thread-stream.ts";
import { ThreadChannel } from "./thread-channel.ts";
import { ThreadView } from "./view/thread-view.ts";

/**
 * An open thread: the content of a thread tab, and the owner of all that the thread needs meanwhile.
 * Stores import only its type, and load it by `import()`.
 */
export class Thread {
  readonly view = new ThreadView();
  readonly lifecycle: ThreadLifecycle;
  readonly history: ThreadHistory;
  readonly composer: ThreadComposer;
  readonly operations: ThreadOperations;
  readonly stream: ThreadStream;
  readonly display: ThreadDisplay;
  readonly channel: ThreadChannel;
  readonly fileReview = new FileReview(this);
  readonly subscriptions = new ThreadSubscriptions(this);
  /** Run when the thread is suspended. */
  readonly disposers = new Disposers();

  @observableRef accessor threadRow: ThreadRow | null = null;
  @observable accessor serverStatus: ThreadStatus = "idle";
  /** Follows the row, but the stream may be ahead of it. */
  @observable accessor streamIntent: StreamIntent = "stopped";
  @observable accessor submitStarted = false;
  @observable accessor tabId: string | null = null;

  constructor(
    /** Answers the id that the tab has now; a tab can move on to another thread. */
    private readonly readThreadId: () => string,
    readonly runtime: AppRuntime,
  ) {
    runtime.adoptChanges(TurnChangesStore);
    this.lifecycle = new ThreadLifecycle(this);
    this.history = new ThreadHistory(this);
    this.composer = new ThreadComposer(this, runtime);
    this.operations = new ThreadOperations(this);
    this.stream = new ThreadStream(this, runtime);
    this.display = new ThreadDisplay(this);
    this.channel = new ThreadChannel(this);
  }

  get threadId(): string {
    return this.readThreadId();
  }

  @computed get isActiveTab(): boolean {
    const { tabId } = this;
    const { chat, tabStores } = this.runtime.panes;
    if (tabId === null) return false;
    return chat.tab?.id === tabId || tabStores.some((store) => store.activeTabId === tabId);
  }

  get agentName(): string {
    return this.runtime.agents.agentById(this.threadRow?.agent_id)?.name ?? t`Agent`;
  }

  /** Its tab is in view, in either pane, and nothing covers it. */
  @computed get isShown(): boolean {
    return this.runtime.panes.isTabShown(this.tabId);
  }

  /** It is shown in the pane that the user works in. */
  get takesKeys(): boolean {
    return this.isShown && this.runtime.panes.isActivePaneTab(this.tabId ?? "");
  }

  init() {
    void this.runtime.modelPreferences.refreshModelCatalog();
    this.lifecycle.init();
  }

  suspend() {
    this.lifecycle.suspend();
  }

  resume() {
    this.lifecycle.init();
  }

  close() {
    this.lifecycle.close();
  }

  /** Forgets the thread, between `suspend` and the move to another one. */
  @action clear() {
    this.threadRow = null;
    this.serverStatus = "idle";
    this.streamIntent = "stopped";
    this.submitStarted = false;
    this.history.clear();
    this.view.clear();
    this.stream.clear();
    this.operations.clear();
    this.subscriptions.rows = [];
    this.composer.closeEdits();
    this.lifecycle.reset();
    this.display.clear();
  }

  /** Sends an input, by default the main one. A given text leaves alone what the user is typing. */
  @action async startTurn({ text, files, source }: StartTurnOptions = {}): Promise<boolean> {
    const { composer, runtime, threadId } = this;
    const spaceId = runtime.space.currentSpaceId;
    if (!threadId) return false;
    if (!spaceId) {
      this.stream.session.preStreamError = { code: "no_space", message: "" };
      return false;
    }
    let input = source ?? composer.input;
    if (!source && (text !== undefined || files)) {
      const { selectedModelId, modelExplicit, mode, modeExplicit } = input;
      input = new ComposerInput();
      input.setup({ text, files, selectedModelId, modelExplicit, mode, modeExplicit });
    }
    return input.hasContent && runtime.send.submit(threadId, spaceId, input);
  }

  @action markSubmitStarted() {
    this.submitStarted = true;
  }
}
