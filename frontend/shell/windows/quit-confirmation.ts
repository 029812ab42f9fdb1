import type { Window } from "#platform/desktop/contract.ts";
import { listOf } from "#shared/json.ts";
import type { SentEntry } from "#shared/runtime/browser/passwords/sent-entry.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { hasLosses, type Losses, type QuitRequest } from "#shared/types/shell-dialogs.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "./shell-window.ts";

/** A page that has not heard the question by then stands still. */
const unheardMs = 3000;

/** On a busy machine it takes some time to draw it. */
const undrawnMs = 10_000;

/** Neither the second press of a double one nor a key that is still held answers what has come since the first. */
const unreadMs = 700;

/** So long its page may take to store what was typed in those of its tabs, and to say what it uploads. */
const answerMs = 1000;

/** What comes back with the tabs would else lack the last words. */
const keepTypedScript = "window.__TOVANE_RUNTIME__?.tabs.lifecycle?.keepTyped()";

const uploadsScript = "window.__TOVANE_RUNTIME__?.drive.tree?.uploads.names";

const unstoredScript = "window.__TOVANE_RUNTIME__?.unstoredWork";

interface QuitPurpose {
  /** In place of a plain end. */
  quit?(): void;
  onCancel?(): void;
}

/** Asks before the program quits: a page draws the question, and sends one of three answers. */
export class QuitConfirmation {
  /** The window that asks, from the request on. */
  private asking: Window | null = null;
  /** Who wants the same once more after that has seen the question, and means it. */
  private readAt = Number.POSITIVE_INFINITY;
  /** The windows that are to close, and may have to ask before. */
  private readonly closing = new WeakSet<Window>();
  /** In these the question has not come into view. */
  private readonly hanging = new WeakSet<Window>();
  private stopWaiting: Disposer = () => {};
  private purpose: QuitPurpose = {};

  constructor(private readonly shell: Shell) {}

  /** The preferred window asks if it can, else the focused one. */
  confirmQuit(preferred: Window | null = null, purpose: QuitPurpose = {}) {
    if (preferred && this.hanging.has(preferred)) {
      const { quit = () => preferred.close() } = purpose;
      return quit();
    }
    if (this.asking && (preferred ?? this.asking) === this.asking) {
      if (!this.isMeant()) return purpose.onCancel?.();
      this.purpose = purpose;
      return this.agree();
    }
    this.cancel();
    const window = this.pickReadyWindow(preferred);
    this.purpose = purpose;
    if (!window || window.isDestroyed() || this.cannotAsk(window)) return this.agree();
    this.asking = window;
    if (window.isMinimized()) window.restore();
    window.focus();
    void this.ask(window);
  }

  /** Asks only when something would be lost. */
  async closeWindow(window: Window) {
    if (this.closing.has(window) || (window === this.asking && !this.isMeant())) return;
    if (window !== this.asking && !this.cannotAsk(window)) {
      this.closing.add(window);
      const losses = await this.listLossesWith(window);
      this.closing.delete(window);
      // Another way may have led to the question meanwhile.
      if (window.isDestroyed() || window === this.asking) return;
      if (hasLosses(losses)) return this.confirmQuit(window);
    }
    window.close();
  }

  /** What would end with the program, and not come back; or with the pages of these windows alone. */
  async listLosses(windows?: readonly ShellWindow[]): Promise<Losses> {
    const { browser, daemon, host, registry } = this.shell;
    const ending = windows ?? registry.getAll();
    const titles = ending.flatMap((window) => [
      browser.listTypedPages(browser.placements.in(window)),
      window.appTabs.listTypedPages(),
    ]);
    const askAll = async (script: string) => {
      const answers = await Promise.all(ending.map((window) => this.askPage(window, script)));
      return answers.flatMap(listOf).map(String);
    };
    const [uploads, unstored, endingShells, typedPages] = await Promise.all([
      askAll(uploadsScript),
      askAll(unstoredScript),
      windows ? [] : daemon.listEndingShells(),
      Promise.all(titles),
      askAll(keepTypedScript),
    ]);
    return {
      endingShells,
      typedPages: [...typedPages.flat(), ...unstored, ...ending.flatMap(unseenPasswords)],
      downloads: windows ? [] : host.savedFiles.unfinished,
      uploads: [...uploads, ...(windows ? [] : browser.downloads.uploads)],
    };
  }

  agree() {
    const { quit = () => this.shell.host.app.quit() } = this.purpose;
    this.reset();
    quit();
  }

  cancel() {
    const { onCancel } = this.purpose;
    this.reset();
    onCancel?.();
  }

  noteHeard(window: Window | null) {
    if (window) this.hanging.delete(window);
    if (window && window === this.asking) this.waitFor(window, undrawnMs);
  }

  noteDrawn(window: Window | null) {
    if (window) this.hanging.delete(window);
    if (!window || window !== this.asking) return;
    this.stopWaiting();
    this.readAt = this.shell.clock.now + unreadMs;
  }

  /** With the document its question has gone. The next one may hear what this one has not. */
  noteLeft(window: Window) {
    this.hanging.delete(window);
    if (window === this.asking) this.cancel();
  }

  private reset() {
    this.stopWaiting();
    this.asking = null;
    this.readAt = Number.POSITIVE_INFINITY;
    this.purpose = {};
  }

  private isMeant(): boolean {
    const { now } = this.shell.clock;
    const isRead = now >= this.readAt;
    if (this.readAt < Number.POSITIVE_INFINITY) this.readAt = now + unreadMs;
    return isRead;
  }

  private async ask(window: Window) {
    const losses = await this.listLosses();
    if (this.asking !== window) return;
    const request: QuitRequest = { windowCount: this.shell.registry.getAll().length, ...losses };
    this.waitFor(window, unheardMs);
    window.page.send("quit:show", request);
  }

  /** Nobody is to be kept by a question that doesn't come. */
  private waitFor(window: Window, ms: number) {
    this.stopWaiting();
    this.stopWaiting = this.shell.clock.after(ms, () => {
      this.hanging.add(window);
      this.cancel();
    });
  }

  private askPage({ window }: ShellWindow, script: string): Promise<unknown> {
    return new Promise((resolve) => {
      const cancel = this.shell.clock.after(answerMs, () => resolve(null));
      void window.page
        .executeJavaScript(script)
        .catch(() => {})
        .then((answer) => {
          cancel();
          resolve(answer);
        });
    });
  }

  /** The program ends with its last window. */
  private listLossesWith(window: Window): Promise<Losses> {
    const { environment, registry } = this.shell;
    // A taskbar closes all windows at once.
    const isLast = registry.getAll().every(({ window: each }) => this.closing.has(each));
    const endsProgram = isLast && environment.platform !== "darwin";
    const shellWindow = registry.fromTopLevelWindow(window);
    return this.listLosses(endsProgram || !shellWindow ? undefined : [shellWindow]);
  }

  private pickReadyWindow(preferred: Window | null): Window | null {
    const { registry } = this.shell;
    const focused = registry.getFocusedWindow();
    return (
      [preferred, focused, ...registry.getAll().map(({ window }) => window)].find(
        (window) => isReady(window) && !this.cannotAsk(window),
      ) ?? focused
    );
  }

  private cannotAsk(window: Window): boolean {
    const { registry } = this.shell;
    return this.hanging.has(window) || registry.fromTopLevelWindow(window)?.hasFailed === true;
  }
}

/** The sites of those that the program has made up, and that wait to be kept. There is no other copy. */
function unseenPasswords({ offers }: ShellWindow): string[] {
  const entries = offers?.offers.map(({ entry }) => entry as SentEntry) ?? [];
  return entries.flatMap(({ isSuggested, site }) => (isSuggested ? site.host : []));
}

function isReady(window: Window | null): window is Window {
  if (!window || window.isDestroyed()) return false;
  return !window.page.isLoading() && !window.page.isCrashed();
}
