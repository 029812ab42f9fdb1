import { action, observable, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { Timer } from "../../../ground/stores/timer.ts";
import type { OpenTab } from "../open-tab.ts";
import { isWebContentTabType, tabSnapshotKey } from "../tab-snapshot-key.ts";

export interface TabSnapshot {
  /** A data address. */
  uri: string;
  width: number;
  height: number;
  capturedAt: number;
}

const captureThrottleMs = 3000;
/** A tab that has just come to the front is still drawing itself. */
const activationDelayMs = 600;
const maxEntries = 1000;
/** A data address takes one byte for each character. */
const maxBytes = 50_000_000;

/** The last picture of each tab, at the size of a card. Only a tab that shows can be photographed. */
export class TabSnapshotCache {
  readonly entries = observable.map<string, TabSnapshot>(undefined, { deep: false });
  @observable accessor activeSubjectId: string | null = null;

  private readonly activation = new Timer();
  private stopFollowing: Disposer | undefined;

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const { panes } = this.runtime;
    this.stopFollowing = reaction(
      () => panes.activePane.activeTab && keyOf(panes.activePane.activeTab),
      (key) => this.setActive(key, true),
      { fireImmediately: true },
    );
  }

  close() {
    this.stopFollowing?.();
    this.activation.stop();
    this.clear();
  }

  get count(): number {
    return this.entries.size;
  }

  get(key: string): TabSnapshot | null {
    return this.entries.get(key) ?? null;
  }

  /** The oldest pictures make room. */
  @action set(key: string, snapshot: TabSnapshot) {
    this.entries.set(key, snapshot);
    const newestFirst = [...this.entries].sort(([, a], [, b]) => b.capturedAt - a.capturedAt);
    let bytes = 0;
    for (const [rank, [keptKey, { uri }]] of newestFirst.entries()) {
      bytes += uri.length;
      if (rank >= maxEntries || bytes >= maxBytes) this.evict(keptKey);
    }
  }

  @action evict(key: string) {
    this.entries.delete(key);
  }

  @action clear() {
    this.entries.clear();
    this.activeSubjectId = null;
  }

  @action setActive(key: string | null, force = false) {
    const isDue = force || key !== this.activeSubjectId;
    this.activeSubjectId = key;
    if (!key || !isDue) return;
    this.activation.restart(activationDelayMs, () => void this.refresh(key));
  }

  /** Answers the picture that is kept, while that is fresh. */
  async capture(key: string, force = false): Promise<TabSnapshot | null> {
    const kept = this.get(key);
    const isFresh = kept && Date.now() - kept.capturedAt < captureThrottleMs;
    if (!this.isVisible(key) || (isFresh && !force)) return kept;
    const snapshot = await this.take(key);
    // What was photographed may be the tab that has taken its place.
    if (!this.isVisible(key)) return this.get(key);
    if (snapshot) this.set(key, snapshot);
    return snapshot;
  }

  /** For a tab that is about to be frozen, whether or not it shows. */
  async forceLastFrame(key: string): Promise<TabSnapshot | null> {
    const snapshot = await this.take(key);
    if (snapshot) this.set(key, snapshot);
    return snapshot;
  }

  refresh(key: string): Promise<TabSnapshot | null> {
    return this.capture(key, true);
  }

  /** Answers the addresses of new pictures of the native views that show. */
  async refreshVisible(): Promise<string[]> {
    const native = this.visibleTabs.filter(({ type }) => isWebContentTabType(type));
    const snapshots = await Promise.all(native.map((tab) => this.refresh(keyOf(tab))));
    return snapshots.flatMap((snapshot) => snapshot?.uri ?? []);
  }

  private get visibleTabs(): OpenTab[] {
    return this.runtime.panes.all.flatMap(({ activeTab }) => activeTab ?? []);
  }

  private isVisible(key: string): boolean {
    return this.visibleTabs.some((tab) => keyOf(tab) === key);
  }

  private async take(key: string): Promise<TabSnapshot | null> {
    try {
      const snapshot = await this.runtime.tabs.takeScreenshot?.(key);
      return snapshot ? await (await import("./card-picture.ts")).scaleToCard(snapshot) : null;
    } catch {
      return null;
    }
  }
}

function keyOf(tab: OpenTab): string {
  return tabSnapshotKey(tab).previewKey;
}
