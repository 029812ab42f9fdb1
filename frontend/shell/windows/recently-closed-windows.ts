import { readFileSync } from "node:fs";
import { attempt } from "#shared/attempt.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { listOf, parseJson, recordOf } from "#shared/json.ts";
import type { ClosedWindowEntry, WindowSnapshot } from "#shared/types/windows.ts";
import type { Shell } from "../shell.ts";

const MAX_RECENTLY_CLOSED_WINDOWS = 25;

/**
 * The windows that can be opened again, of all users. What they held lies in the storage of the pages, under their ids, for
 * as long as they are listed here. Every page has a copy of the list, and any may ask for a window of it.
 */
export class RecentlyClosedWindows {
  /** As each page has told last: one that closes can't be asked any more. */
  private readonly currentByWindowId = new Map<string, WindowSnapshot>();
  /** As on the disk; null until it has been read. Some may be open again. */
  private listed: ClosedWindowEntry[] | null = null;

  constructor(private readonly shell: Shell) {}

  setCurrentSnapshot(windowId: string, snapshot: WindowSnapshot | undefined) {
    if (snapshot) this.currentByWindowId.set(windowId, snapshot);
  }

  currentSnapshotOf(windowId: string): WindowSnapshot | undefined {
    return this.currentByWindowId.get(windowId);
  }

  /** Null for a window that held nothing. */
  recordCloseFor(windowId: string): ClosedWindowEntry | null {
    const windowSnapshot = this.currentByWindowId.get(windowId);
    this.currentByWindowId.delete(windowId);
    const others = this.getRecentlyClosed();
    if (!windowSnapshot || !isWorthRecording(windowSnapshot)) {
      this.list(others);
      return null;
    }
    const closedAt = this.shell.clock.now;
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, "0");
    const sessionId = `window:${closedAt}:${random}`;
    const entry: ClosedWindowEntry = { kind: "window", sessionId, closedAt, windowSnapshot };
    this.list([entry, ...others].slice(0, MAX_RECENTLY_CLOSED_WINDOWS));
    this.tellPages("window:onClosed", entry);
    return entry;
  }

  /** Newest first. */
  getRecentlyClosed(): ClosedWindowEntry[] {
    this.listed ??= listOf(parseJson(attempt(() => readFileSync(this.file, "utf8")))).filter(
      isEntry,
    );
    const { windows } = this.shell.registry;
    return this.listed.filter(({ windowSnapshot }) => !windows.has(windowSnapshot.windowId));
  }

  get ids(): string[] {
    return this.getRecentlyClosed().map(({ windowSnapshot }) => windowSnapshot.windowId);
  }

  /** Opens the named window again, or the one that closed last. Each only once, whoever asks at the same time. */
  restore(sessionId?: string | null): ClosedWindowEntry | null {
    const closed = this.getRecentlyClosed();
    const entry = sessionId ? closed.find((each) => each.sessionId === sessionId) : closed[0];
    if (!entry) return null;
    const { windowId: id, userId, spaceId } = entry.windowSnapshot;
    try {
      this.shell.openWindow({ id, userId, currentSpaceId: spaceId });
    } catch {
      this.list([entry, ...closed.filter((each) => each !== entry)]);
      return null;
    }
    // It may close before its page can tell.
    this.setCurrentSnapshot(id, entry.windowSnapshot);
    this.tellPages("window:onClosedConsumed", { sessionId: entry.sessionId });
    return entry;
  }

  /** Nobody else may see what the user had open. */
  forgetUser(userId: string) {
    const closed = this.getRecentlyClosed();
    this.list(closed.filter(({ windowSnapshot }) => windowSnapshot.userId !== userId));
    for (const [id, snapshot] of this.currentByWindowId)
      if (snapshot.userId === userId) this.currentByWindowId.delete(id);
    this.shell.windowSessions.scheduleSave();
  }

  private list(entries: ClosedWindowEntry[]) {
    this.listed = entries;
    if (this.shell.environment.isE2E) return;
    // On a full disk it lasts as long as the program.
    attempt(() => replaceFile(this.file, JSON.stringify(entries)));
  }

  private get file(): string {
    return this.shell.appData.global.closedWindowsFile();
  }

  private tellPages(channel: string, payload: unknown) {
    for (const { window } of this.shell.registry.getAll()) {
      attempt(() => window.page.send(channel, payload));
    }
  }
}

function isWorthRecording({ paneState }: Partial<WindowSnapshot>): boolean {
  const tabs = paneState?.work?.tabs ?? [];
  return Boolean(paneState?.chat?.threadId) || tabs.some((tab) => tab && tab.type !== "new");
}

function isEntry(value: unknown): value is ClosedWindowEntry {
  const { sessionId, windowSnapshot } = recordOf(value);
  const { windowId, paneState } = recordOf(windowSnapshot);
  const { tabs } = recordOf(recordOf(paneState).work);
  return [sessionId, windowId].every((id) => typeof id === "string") && Array.isArray(tabs);
}
