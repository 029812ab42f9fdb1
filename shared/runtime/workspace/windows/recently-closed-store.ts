import { t } from "@lingui/core/macro";
import { action, computed, observableRef } from "mobx";
import type { TabConfig } from "../../../types/tab-config.ts";
import {
  type ClosedWindowEntry,
  isWorthReopening,
  type WindowSnapshot,
} from "../../../types/windows.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import type { PaneId } from "../panes/open-defaults.ts";

export interface ClosedTabEntry {
  kind: "tab";
  sessionId: string;
  closedAt: number;
  tabConfig: TabConfig;
  paneId: PaneId;
  /** Its place among the tabs as the strip drew them. */
  index: number;
  /** The user and space whose tab it was. */
  scope: string | null;
}

export type ClosedEntry = ClosedTabEntry | ClosedWindowEntry;

const maxEntries = 25;

/** The tabs and windows that can be opened again. */
export class RecentlyClosedStore extends EmptyModule {
  @observableRef private accessor ofAllScopes: readonly ClosedEntry[] = [];

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Newest first. A tab waits until its own space is open again; a window brings its space along. */
  @computed get entries(): readonly ClosedEntry[] {
    const { openScope } = this.runtime.panes;
    return this.ofAllScopes.filter((entry) => entry.kind === "window" || entry.scope === openScope);
  }

  recordTabClose(tabConfig: TabConfig, paneId: PaneId, index: number) {
    if (tabConfig.type === "browser" && tabConfig.incognito) return;
    const closedAt = Date.now();
    const sessionId = `tab:${closedAt}:${Math.random().toString(36).slice(2, 8)}`;
    const scope = this.runtime.panes.openScope;
    this.insert(0, { kind: "tab", sessionId, closedAt, tabConfig, paneId, index, scope });
  }

  @action recordWindowClose(
    windowSnapshot: WindowSnapshot,
    { sessionId, closedAt }: Pick<ClosedWindowEntry, "sessionId" | "closedAt">,
  ) {
    if (!isWorthReopening(windowSnapshot)) return;
    this.consumeBySessionId(sessionId);
    this.insert(0, { kind: "window", sessionId, closedAt, windowSnapshot });
  }

  /** What they show may lie elsewhere now. */
  @action renewTabs(renewed: (config: TabConfig) => TabConfig) {
    this.ofAllScopes = this.ofAllScopes.map((entry) =>
      entry.kind === "tab" ? { ...entry, tabConfig: renewed(entry.tabConfig) } : entry,
    );
  }

  @action consumeBySessionId(sessionId: string): ClosedEntry | undefined {
    const consumed = this.entries.find((entry) => entry.sessionId === sessionId);
    if (consumed) this.ofAllScopes = this.ofAllScopes.filter((entry) => entry !== consumed);
    return consumed;
  }

  restoreLast(): Promise<ClosedEntry | null> {
    return this.restoreBySessionId(this.entries[0]?.sessionId ?? "");
  }

  /** Null when it has failed; the entry is then back in its place. */
  async restoreBySessionId(sessionId: string): Promise<ClosedEntry | null> {
    const index = this.ofAllScopes.findIndex((entry) => entry.sessionId === sessionId);
    const entry = this.consumeBySessionId(sessionId);
    if (!entry) return null;
    const restoring =
      entry.kind === "tab"
        ? this.restoreTab(entry)
        : this.runtime.windows.restoreFromSnapshot(entry.windowSnapshot, sessionId);
    if (await restoring.catch(() => false)) return entry;
    this.insert(index, entry);
    return null;
  }

  @action clear() {
    this.ofAllScopes = [];
  }

  /** A tab that its pane refuses is used up all the same: it would else bar the way to older ones. */
  private async restoreTab({ paneId, index, tabConfig }: ClosedTabEntry): Promise<true> {
    const { panes, toast } = this.runtime;
    let tab: unknown;
    try {
      tab = await panes.reopenTabIntoPane(paneId, index, tabConfig);
      return true;
    } finally {
      if (!tab) toast.error(t`Couldn't reopen the tab`);
    }
  }

  @action private insert(index: number, entry: ClosedEntry) {
    this.ofAllScopes = this.ofAllScopes.toSpliced(index, 0, entry).slice(0, maxEntries);
  }
}
