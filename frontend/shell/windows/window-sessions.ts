import { readFileSync } from "node:fs";
import type { Rect, Window } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { isRecord, listOf, parseJson, recordOf, textOf } from "#shared/json.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { toError } from "#shared/to-error.ts";
import type { TabAttachPayload } from "#shared/types/tab-drag.ts";
import { firstWindowId, type WindowSnapshot } from "#shared/types/windows.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "./shell-window.ts";

/** What the next start needs to open a window as it was. Its tabs lie in the storage of the pages, under its id. */
export interface WindowSession {
  id: string;
  /** Of a window that fills the screen, those that it goes back to. */
  bounds: Partial<Rect>;
  isMaximized?: boolean;
  userId?: string;
  /** The page of a window that has just opened may never have come to take them. */
  waitingTabs?: TabAttachPayload[];
  /** Of each of its users, for the list of closed windows. Its page tells only of the one who has it now. */
  snapshots: WindowSnapshot[];
}

/** Who drags a window moves it many times a second. */
const SAVE_DEBOUNCE_MS = 1000;

/** Keeps the list of open windows on disk, as of the last change. It never becomes empty: the last window returns too. */
export class WindowSessions {
  private cancelSave: Disposer | null = null;
  private readonly normalBounds = new WeakMap<Window, Rect>();
  /** The windows that close from then on are to return. */
  isQuitting = false;

  constructor(private readonly shell: Shell) {}

  /**
   * Opens the windows of the last time, or a first one, and answers the one that shows first: that which was used last.
   * All are there before a page loads: that clears the stored tabs of every window that it does not find.
   */
  openSavedWindows(): ShellWindow {
    const { shell } = this;
    // An automated run has one of its own, and leaves those of the user as they are.
    if (shell.environment.isE2E) return shell.openWindow();
    const saved = this.loadSessions();
    const known = new Set(
      shell
        .getAccountsRegistry()
        .list()
        .map(({ id }) => id),
    );
    const windows: ShellWindow[] = [];
    for (const { userId = "", waitingTabs = [], snapshots, ...place } of saved) {
      const user = known.has(userId) ? userId : null;
      const next = windows.length + 1;
      // By then all are made.
      const opensAfter =
        next < saved.length ? Promise.resolve().then(() => windows[next]?.shown) : undefined;
      const waiting = user ? waitingTabs : [];
      const currentSpaceId = waiting[0]?.sourceSpaceId;
      const opened = shell.openWindow({ ...place, userId: user, currentSpaceId, opensAfter });
      for (const tabs of waiting) shell.initialTabs.handOver(opened, tabs);
      for (const snapshot of snapshots) shell.closedWindows.setCurrentSnapshot(opened.id, snapshot);
      windows.push(opened);
    }
    return windows.at(-1) ?? shell.openWindow({ id: firstWindowId });
  }

  /** Of the windows that an automated run leaves closed. What is stored of them stays for the next usual start. */
  get unopenedIds(): string[] {
    const { environment, registry } = this.shell;
    if (!environment.isE2E) return [];
    return this.loadSessions().flatMap(({ id }) => (registry.windows.has(id) ? [] : [id]));
  }

  /** Leaves out what is no window. */
  loadSessions(): WindowSession[] {
    const saved = parseJson(attempt(() => readFileSync(this.file, "utf8")));
    return listOf(saved).flatMap((value) => {
      const { id, bounds, isMaximized, userId, waitingTabs, ...told } = recordOf(value);
      if (typeof id !== "string" || typeof recordOf(bounds).width !== "number") return [];
      const place = { bounds: recordOf(bounds), isMaximized: isMaximized === true };
      const tabs = listOf(waitingTabs) as TabAttachPayload[];
      return {
        id,
        ...place,
        userId: textOf(userId),
        ...(tabs.length > 0 && { waitingTabs: tabs }),
        // Earlier versions had one alone.
        snapshots: listOf(told.snapshots ?? [told.snapshot]).filter(
          isRecord,
        ) as unknown as WindowSnapshot[],
      };
    });
  }

  /** The window used last comes last. */
  collectSessions(): WindowSession[] {
    const { closedWindows, initialTabs, registry } = this.shell;
    const byLastUse = registry.listByLastUse();
    const accounts = this.shell.getAccountsRegistry();
    return registry
      .getAll()
      .filter(({ window }) => !window.isDestroyed())
      .sort((one, other) => byLastUse.indexOf(other) - byLastUse.indexOf(one))
      .map(({ id, window, isMaximized }) => {
        if (!isMaximized && !window.isFullScreen()) this.noteNormalBounds(window);
        const userId = accounts.getUserForWindow(id) ?? undefined;
        const waitingTabs = initialTabs.storableFor(id);
        return {
          id,
          bounds: this.boundsToReturnTo(window),
          ...(isMaximized && { isMaximized }),
          userId,
          ...(waitingTabs.length > 0 && { waitingTabs }),
          snapshots: closedWindows.currentSnapshotsOf(id),
        };
      });
  }

  trackWindow({ window }: ShellWindow) {
    this.noteNormalBounds(window);
    window.on("move", () => this.scheduleSave());
    window.on("resize", () => this.scheduleSave());
    window.on("focus", () => this.scheduleSave());
    window.on("close", () => {
      // Nobody could say any more where the last one was.
      if (this.cancelSave && this.shell.registry.getAll().length === 1) this.saveSessions();
    });
    window.on("closed", () => this.saveSessions());
    this.scheduleSave();
  }

  scheduleSave() {
    this.cancelSave?.();
    this.cancelSave = this.shell.clock.after(SAVE_DEBOUNCE_MS, () => this.saveSessions());
  }

  saveSessions() {
    this.cancelSave?.();
    this.cancelSave = null;
    const sessions = this.collectSessions();
    if (this.isQuitting || this.shell.environment.isE2E || sessions.length === 0) return;
    try {
      // A list that is only half there would cost all windows their tabs.
      replaceFile(this.file, JSON.stringify(sessions, null, 2));
    } catch (error) {
      console.error(`[window-session] Save failed: ${toError(error).message}`);
    }
  }

  /** Before the windows close. */
  saveForNextStart() {
    this.saveSessions();
    this.isQuitting = true;
  }

  /** On the display that the window is on by now, which it may fill. */
  private boundsToReturnTo(window: Window): Rect {
    const { screen } = this.shell.host;
    const now = window.getBounds();
    const { x, y, width, height } = this.normalBounds.get(window) ?? now;
    const from = screen.displayMatching({ x, y, width, height }).workArea;
    const to = screen.displayMatching(now).workArea;
    return { x: x + to.x - from.x, y: y + to.y - from.y, width, height };
  }

  private noteNormalBounds(window: Window) {
    this.normalBounds.set(window, window.getBounds());
  }

  private get file(): string {
    return this.shell.appData.global.windowSessionsFile();
  }
}
