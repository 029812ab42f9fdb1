import { readFileSync } from "node:fs";
import { attempt } from "#shared/attempt.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { listOf, parseJson, recordOf } from "#shared/json.ts";
import {
  type ClosedWindowEntry,
  isWorthReopening,
  type WindowSnapshot,
} from "#shared/types/windows.ts";
import { clearPagesWithoutTabs } from "../links/page-without-tabs.ts";
import type { Shell } from "../shell.ts";

const MAX_RECENTLY_CLOSED_WINDOWS = 25;

/**
 * The windows that can be opened again, of all users. What they held lies in the storage of the pages, under their ids, for
 * as long as they are listed here. Every page has a copy of the list, and any may ask for a window of it.
 */
export class RecentlyClosedWindows {
  /** As each page has told last for each of its users: one that closes can't be asked any more. */
  private readonly currentByWindowId = new Map<string, Map<string | null, WindowSnapshot>>();
  /** As on the disk; null until it has been read. Some may be open again. */
  private listed: ClosedWindowEntry[] | null = null;

  constructor(private readonly shell: Shell) {}

  setCurrentSnapshot(windowId: string, snapshot: WindowSnapshot | undefined) {
    if (!snapshot) return;
    const byUser = this.currentByWindowId.get(windowId) ?? new Map();
    this.currentByWindowId.set(windowId, byUser);
    // Whoever has it now comes last.
    byUser.delete(snapshot.userId);
    byUser.set(snapshot.userId, snapshot);
  }

  currentSnapshotsOf(windowId: string): WindowSnapshot[] {
    return [...(this.currentByWindowId.get(windowId)?.values() ?? [])];
  }

  /** Each user who has worked in it gets an entry, unless it holds nothing of theirs. */
  recordCloseFor(windowId: string) {
    const others = this.getRecentlyClosed();
    const closedAt = this.shell.clock.now;
    const entries = this.currentSnapshotsOf(windowId)
      .filter(isWorthReopening)
      .map((windowSnapshot): ClosedWindowEntry => {
        const random = Math.random().toString(36).slice(2, 8).padEnd(6, "0");
        const sessionId = `window:${closedAt}:${random}`;
        return { kind: "window", sessionId, closedAt, windowSnapshot };
      });
    this.currentByWindowId.delete(windowId);
    this.list([...entries.toReversed(), ...others].slice(0, MAX_RECENTLY_CLOSED_WINDOWS));
    for (const entry of entries) this.tellPages("window:onClosed", entry);
  }

  /** Newest first. One user may have closed a window that another has open again. */
  getRecentlyClosed(): ClosedWindowEntry[] {
    this.listed ??= listOf(parseJson(attempt(() => readFileSync(this.file, "utf8")))).filter(
      isEntry,
    );
    const accounts = this.shell.getAccountsRegistry();
    return this.listed.filter(({ windowSnapshot: { userId, windowId } }) => {
      // At a start its page has not told anything yet.
      const isOpening = userId && accounts.getUserForWindow(windowId) === userId;
      return !isOpening && !this.currentByWindowId.get(windowId)?.has(userId);
    });
  }

  get ids(): string[] {
    return this.getRecentlyClosed().map(({ windowSnapshot }) => windowSnapshot.windowId);
  }

  /** Opens the named window again, or the one that closed last. Each only once, whoever asks at the same time. */
  restore(sessionId?: string | null): ClosedWindowEntry | null {
    const closed = this.getRecentlyClosed();
    const entry = sessionId ? closed.find((each) => each.sessionId === sessionId) : closed[0];
    if (!entry) return null;
    const { registry, windowSessions } = this.shell;
    const { windowId, userId, spaceId } = entry.windowSnapshot;
    const isTaken = registry.windows.has(windowId);
    const tabsFrom = isTaken && userId ? { windowId, userId } : null;
    let id: string;
    try {
      const place = { userId, currentSpaceId: spaceId, tabsFrom };
      id = this.shell.openWindow({ id: windowId, ...place }).id;
    } catch {
      this.list([entry, ...closed.filter((each) => each !== entry)]);
      return null;
    }
    // It may close before its page can tell.
    this.setCurrentSnapshot(id, { ...entry.windowSnapshot, windowId: id });
    if (isTaken) {
      windowSessions.saveSessions();
      this.list(closed.filter((each) => each !== entry));
    }
    this.tellPages("window:onClosedConsumed", { sessionId: entry.sessionId });
    return entry;
  }

  /** Nobody else may see what the user had open, nor sign in as them where that was a provider's page. */
  forgetUser(userId: string) {
    clearPagesWithoutTabs(this.shell.host).catch(() => {});
    const closed = this.getRecentlyClosed();
    this.list(closed.filter(({ windowSnapshot }) => windowSnapshot.userId !== userId));
    for (const byUser of this.currentByWindowId.values()) byUser.delete(userId);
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

function isEntry(value: unknown): value is ClosedWindowEntry {
  const { sessionId, windowSnapshot } = recordOf(value);
  const { windowId, paneState } = recordOf(windowSnapshot);
  const { tabs } = recordOf(recordOf(paneState).work);
  return [sessionId, windowId].every((id) => typeof id === "string") && Array.isArray(tabs);
}
