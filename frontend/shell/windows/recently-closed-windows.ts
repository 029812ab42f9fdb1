import { attempt } from "#shared/attempt.ts";
import type { ClosedWindowEntry, WindowSnapshot } from "#shared/types/windows.ts";
import type { Shell } from "../shell.ts";

const MAX_RECENTLY_CLOSED_WINDOWS = 25;

/**
 * The windows that can be opened again until the program ends, of all users. Every page has a copy of the list, and any
 * may ask for a window of it.
 */
export class RecentlyClosedWindows {
  /** As each page has told last: one that closes can't be asked any more. */
  private readonly currentByWindowId = new Map<string, WindowSnapshot>();
  /** Newest first. */
  private recentlyClosed: ClosedWindowEntry[] = [];

  constructor(private readonly shell: Shell) {}

  setCurrentSnapshot(windowId: string, snapshot: WindowSnapshot | undefined) {
    if (snapshot) this.currentByWindowId.set(windowId, snapshot);
  }

  /** Null for a window that held nothing. */
  recordCloseFor(windowId: string): ClosedWindowEntry | null {
    const windowSnapshot = this.currentByWindowId.get(windowId);
    this.currentByWindowId.delete(windowId);
    if (!windowSnapshot || !isWorthRecording(windowSnapshot)) return null;
    const closedAt = this.shell.clock.now;
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, "0");
    const sessionId = `window:${closedAt}:${random}`;
    const entry: ClosedWindowEntry = { kind: "window", sessionId, closedAt, windowSnapshot };
    this.recentlyClosed = [entry, ...this.recentlyClosed].slice(0, MAX_RECENTLY_CLOSED_WINDOWS);
    this.tellPages("window:onClosed", entry);
    return entry;
  }

  getRecentlyClosed(): ClosedWindowEntry[] {
    return [...this.recentlyClosed];
  }

  /** Opens the named window again, or the one that closed last. Each only once, whoever asks at the same time. */
  restore(sessionId?: string | null): ClosedWindowEntry | null {
    const entry = sessionId
      ? this.recentlyClosed.find((closed) => closed.sessionId === sessionId)
      : this.recentlyClosed[0];
    if (!entry) return null;
    const others = this.recentlyClosed.filter((closed) => closed !== entry);
    const { userId, spaceId } = entry.windowSnapshot;
    try {
      this.shell.registry.create({
        tovaneEnv: this.shell.environment.tovaneEnv,
        initialSnapshot: entry.windowSnapshot,
        userId,
        currentSpaceId: spaceId,
      });
    } catch {
      this.recentlyClosed = [entry, ...others];
      return null;
    }
    this.recentlyClosed = others;
    this.tellPages("window:onClosedConsumed", { sessionId: entry.sessionId });
    return entry;
  }

  /** Nobody else may see what the user had open. */
  forgetUser(userId: string) {
    const isOthers = ({ windowSnapshot }: ClosedWindowEntry) => windowSnapshot.userId !== userId;
    this.recentlyClosed = this.recentlyClosed.filter(isOthers);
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
