import { action, observableRef } from "mobx";
import type { TabConfig } from "../../types/tab-config.ts";
import type { ClosedWindowEntry, WindowSnapshot } from "../../types/windows.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

const maxEntries = 25;

/** The windows that can be opened again. */
export class RecentlyClosedStore extends EmptyModule {
  /** Newest first. */
  @observableRef accessor entries: readonly ClosedWindowEntry[] = [];

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** A placeholder: closed tabs are not remembered yet. */
  recordTabClose(_config: TabConfig, _paneId: string, _index: number) {}

  /** A window that held nothing but empty tabs is not worth an entry. */
  @action recordWindowClose(
    windowSnapshot: WindowSnapshot,
    { sessionId, closedAt }: Pick<ClosedWindowEntry, "sessionId" | "closedAt">,
  ) {
    if (!windowSnapshot.paneState.work.tabs.some((tab) => tab && tab.type !== "new")) return;
    this.consumeBySessionId(sessionId);
    this.insert(0, { kind: "window", sessionId, closedAt, windowSnapshot });
  }

  @action consumeBySessionId(sessionId: string): ClosedWindowEntry | undefined {
    const consumed = this.entries.find((entry) => entry.sessionId === sessionId);
    if (consumed) this.entries = this.entries.filter((entry) => entry !== consumed);
    return consumed;
  }

  /** Null when no window was opened; the entry is then back in its place. */
  async restoreBySessionId(sessionId: string): Promise<ClosedWindowEntry | null> {
    const index = this.entries.findIndex((entry) => entry.sessionId === sessionId);
    const entry = this.consumeBySessionId(sessionId);
    if (!entry) return null;
    if (await this.runtime.windows.restoreFromSnapshot(entry.windowSnapshot, sessionId))
      return entry;
    this.insert(index, entry);
    return null;
  }

  @action clear() {
    this.entries = [];
  }

  @action private insert(index: number, entry: ClosedWindowEntry) {
    const entries = [...this.entries];
    entries.splice(index, 0, entry);
    this.entries = entries.slice(0, maxEntries);
  }
}
