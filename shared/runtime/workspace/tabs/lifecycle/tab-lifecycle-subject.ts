import { action, observable } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { OpenTab } from "../open-tab.ts";
import {
  signalBlockingReasons,
  type TabBlockingSignal,
  type TabLifecycleKind,
  type TabRest,
  type TabSignals,
} from "./tab-signals.ts";

export type TabLifecycleState =
  "live" | "frozen" | "suspending" | "suspended" | "restoring" | "crashed";

/** The content of a tab, which can stand still, go, and come back. */
export abstract class TabLifecycleSubject {
  abstract readonly kind: TabLifecycleKind;
  @observable accessor state: TabLifecycleState = "live";
  lastVisibleAt = Date.now();
  lastTransitionAt = Date.now();
  /** Once is enough for each tab, unless the system lacks memory: nobody waits for the same one again and again. */
  hasBeenDiscarded = false;
  /** The tab was shown, or is needed, while it was on its way to rest. */
  isRecalled = false;

  constructor(
    protected readonly runtime: AppRuntime,
    /** The id of the tab, or of the web page that it shows. */
    readonly id: string,
  ) {}

  /** It lies in a view of its own, which can be photographed out of sight too. */
  abstract readonly hasNativeView: boolean;
  abstract collectSignals(): TabSignals;
  protected abstract doFreeze(): Promise<void>;
  protected abstract doUnfreeze(): Promise<void>;
  /** False when the tab was recalled before its content was gone. */
  protected abstract doDiscard(): Promise<boolean>;
  protected abstract doRestore(from: "suspended" | "crashed"): Promise<void>;

  /** Asks for those that others know. */
  async refreshSignals(): Promise<void> {}

  /** The last question before it is unloaded, for what only its content can tell. */
  async objectsToGo(): Promise<boolean> {
    return false;
  }

  /** The program may end at any moment, and the content with it. */
  async keepTyped(): Promise<void> {}

  get threadId(): string | null {
    return null;
  }

  /** In a space out of view too, as long as there is memory for that. */
  get pinned(): boolean {
    const { memoryPressure, panes } = this.runtime;
    const isPinned = ({ id }: OpenTab) => panes.tabStores.some((store) => store.isTabPinned(id));
    if (this.tabs.some(isPinned)) return true;
    return memoryPressure.level !== "critical" && panes.held.isPagePinnedOutOfView(this.id);
  }

  /** Every id by which the agent may name it. */
  get names(): string[] {
    return [this.id, ...this.tabs.map(({ id }) => id)];
  }

  blockingReasons(rest: TabRest, now = Date.now()): TabBlockingSignal[] {
    return signalBlockingReasons(this.collectSignals(), rest, now);
  }

  async freeze(): Promise<void> {
    if (this.state !== "live") return;
    await this.doFreeze();
    this.move("live", "frozen");
  }

  async unfreeze(): Promise<void> {
    if (this.state !== "frozen") return;
    await this.doUnfreeze();
    this.move("frozen", "live");
  }

  async discard(): Promise<void> {
    const { state } = this;
    if (state === "suspended" || state === "suspending") return;
    this.enter("suspending");
    try {
      const isGone = await this.doDiscard();
      this.hasBeenDiscarded ||= isGone;
      this.enter(isGone ? "suspended" : state);
    } catch (error) {
      this.move("suspending", state);
      throw error;
    }
  }

  async restore(): Promise<void> {
    const { state } = this;
    if (state !== "suspended" && state !== "crashed") return;
    this.enter("restoring");
    try {
      await this.doRestore(state);
      this.markVisible();
      this.move("restoring", "live");
    } catch (error) {
      this.move("restoring", state);
      throw error;
    }
  }

  markVisible() {
    this.lastVisibleAt = Date.now();
  }

  markCrashed() {
    this.enter("crashed");
  }

  /** Others have brought it back. */
  markRecovered() {
    this.move("crashed", "live");
  }

  /** For a tab that has not been shown since the start, and has nothing loaded. */
  markRestoredColdStart() {
    this.hasBeenDiscarded = true;
    this.enter("suspended");
  }

  destroy() {}

  protected get tabs() {
    const { tabStores } = this.runtime.panes;
    return tabStores.flatMap((store) =>
      store.tabs.filter((tab) => this.id === (tab.type === "browser" ? tab.browserTabId : tab.id)),
    );
  }

  /** Unless it has crashed meanwhile. */
  private move(from: TabLifecycleState, to: TabLifecycleState) {
    if (this.state === from) this.enter(to);
  }

  @action protected enter(state: TabLifecycleState) {
    this.state = state;
    this.lastTransitionAt = Date.now();
  }
}
