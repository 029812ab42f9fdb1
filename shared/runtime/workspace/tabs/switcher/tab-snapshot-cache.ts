import { action, observable, reaction, runInAction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { Timer } from "../../../ground/stores/timer.ts";
import type { OpenTab } from "../open-tab.ts";
import { isWebContentTabType, tabSnapshotKey } from "../tab-snapshot-key.ts";

export interface TabSnapshot {
  /** A data address. That of a kept picture only names it, so that panels need not be sent any. */
  uri: string;
  /** Of a kept picture. */
  bytes?: number;
  width: number;
  height: number;
  capturedAt: number;
}

const captureThrottleMs = 3000;
/** A tab that has just come to the front is still drawing itself. */
const activationDelayMs = 600;
const maxEntries = 1000;
const maxBytes = 50_000_000;
/** A panel that still has the address of an old picture hears of the next one in a moment. */
const lastingMs = 10_000;

/** The last picture of each tab, at the size of a card. Only a tab that shows can be photographed. */
export class TabSnapshotCache {
  readonly entries = observable.map<string, TabSnapshot>(undefined, { deep: false });
  /** At full size, of the pages that were in view when the sidebar last slid over them. */
  private readonly backdrops = observable.map<string, TabSnapshot>(undefined, { deep: false });
  @observable accessor activeSubjectId: string | null = null;

  private readonly activation = new Timer();
  private readonly loading = new Timer();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const { frame, panes } = this.runtime;
    this.disposers.add(
      reaction(
        () => panes.activePane.activeTab && keyOf(panes.activePane.activeTab),
        (key) => this.setActive(key, true),
        { fireImmediately: true },
      ),
      // They take some megabytes each.
      reaction(
        () => frame.sidebarPeekActive,
        (isActive) => isActive || runInAction(() => this.backdrops.clear()),
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.activation.stop();
    this.loading.stop();
    this.clear();
  }

  get count(): number {
    return this.entries.size;
  }

  get(key: string): TabSnapshot | null {
    return this.entries.get(key) ?? null;
  }

  /** What stands for a page while that is hidden. */
  getBackdrop(key: string): TabSnapshot | null {
    return this.backdrops.get(key) ?? this.get(key);
  }

  /** The oldest pictures make room. */
  @action set(key: string, snapshot: TabSnapshot) {
    release(this.get(key));
    this.entries.set(key, snapshot);
    const newestFirst = [...this.entries].sort(([, a], [, b]) => b.capturedAt - a.capturedAt);
    let bytes = 0;
    for (const [rank, [keptKey, kept]] of newestFirst.entries()) {
      bytes += kept.bytes ?? kept.uri.length;
      if (rank >= maxEntries || bytes >= maxBytes) this.evict(keptKey);
    }
  }

  @action evict(key: string) {
    release(this.get(key));
    this.entries.delete(key);
  }

  @action clear() {
    for (const key of [...this.entries.keys()]) this.evict(key);
    this.backdrops.clear();
    this.activeSubjectId = null;
  }

  @action setActive(key: string | null, force = false) {
    const isDue = force || key !== this.activeSubjectId;
    this.activeSubjectId = key;
    if (!key || !isDue) return;
    this.activation.restart(activationDelayMs, () => this.refreshUnlessLoading(key));
  }

  /** It has not been painted yet, and may lead on to another page at once. */
  notePageLoaded(key: string) {
    if (!this.isVisible(key)) return;
    this.loading.restart(activationDelayMs, () => this.refreshUnlessLoading(key));
  }

  /** Answers the picture that is kept, while that is fresh. */
  async capture(key: string, force = false): Promise<TabSnapshot | null> {
    const kept = this.get(key);
    const isFresh = kept && Date.now() - kept.capturedAt < captureThrottleMs;
    if (!this.isVisible(key) || (isFresh && !force)) return kept;
    const snapshot = await this.take(key);
    // What was photographed may be the tab that has taken its place.
    if (!this.isVisible(key)) return this.get(key);
    return snapshot && this.keep(key, snapshot);
  }

  /** For a tab that is about to rest, out of sight. Without a native view it keeps its last picture. */
  async forceLastFrame(key: string): Promise<TabSnapshot | null> {
    if (!isWebContentTabType(this.runtime.tabs.findTab(key)?.type)) return this.get(key);
    const snapshot = await this.take(key);
    return snapshot && this.keep(key, snapshot);
  }

  refresh(key: string): Promise<TabSnapshot | null> {
    return this.capture(key, true);
  }

  /** Answers the addresses of new pictures of the native views that show, at full size. */
  async refreshVisible(): Promise<string[]> {
    const native = this.visibleTabs.filter(({ type }) => isWebContentTabType(type));
    const snapshots = await Promise.all(native.map((tab) => this.refreshBackdrop(keyOf(tab))));
    return snapshots.flatMap((snapshot) => snapshot?.uri ?? []);
  }

  private refreshUnlessLoading(key: string) {
    if (!this.runtime.browser.viewTabs.get(key)?.isLoading) void this.refresh(key);
  }

  private get visibleTabs(): OpenTab[] {
    return this.runtime.panes.all.flatMap(({ activeTab }) => activeTab ?? []);
  }

  private isVisible(key: string): boolean {
    return this.visibleTabs.some((tab) => keyOf(tab) === key);
  }

  private async take(key: string): Promise<TabSnapshot | null> {
    try {
      return (await this.runtime.tabs.takeScreenshot?.(key)) ?? null;
    } catch {
      return null;
    }
  }

  private async refreshBackdrop(key: string): Promise<TabSnapshot | null> {
    const snapshot = await this.take(key);
    if (!snapshot) return null;
    void this.keep(key, snapshot);
    runInAction(() => this.backdrops.set(key, snapshot));
    return snapshot;
  }

  private async keep(key: string, snapshot: TabSnapshot): Promise<TabSnapshot | null> {
    try {
      const { scaleToCard } = await import("./tab-pictures.ts");
      const card = await scaleToCard(snapshot);
      // Another may have been taken since, and scaled sooner.
      if (card.capturedAt >= (this.get(key)?.capturedAt ?? 0)) this.set(key, card);
      return card;
    } catch {
      return null;
    }
  }
}

function release(snapshot: TabSnapshot | null) {
  const { uri = "" } = snapshot ?? {};
  if (uri.startsWith("blob:")) setTimeout(() => URL.revokeObjectURL(uri), lastingMs);
}

function keyOf(tab: OpenTab): string {
  return tabSnapshotKey(tab).previewKey;
}
