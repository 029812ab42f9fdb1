import type { Window } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { QuitRequest } from "#shared/types/shell-dialogs.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "./shell-window.ts";

/** A page that has not heard the question by then will not ask it. */
const unheardMs = 3000;

interface QuitPurpose {
  /** In place of a plain end. */
  quit?(): void;
  onCancel?(): void;
}

/** Asks before the program quits: a page draws the question, and sends one of three answers. */
export class QuitConfirmation {
  /** The window that asks. Who wants to quit once more meanwhile means it, unless another window is to close. */
  private asking: Window | null = null;
  private stopWaiting: Disposer = () => {};
  private stopFollowing: Disposer = () => {};
  private purpose: QuitPurpose = {};

  constructor(private readonly shell: Shell) {}

  /** The preferred window asks if it can, else the focused one. */
  confirmQuit(preferred: Window | null = null, purpose: QuitPurpose = {}) {
    if (preferred && preferred !== this.asking) this.cancel();
    const window = this.asking ? null : this.pickReadyWindow(preferred);
    this.purpose = purpose;
    if (!window || window.isDestroyed() || this.hasFailed(window)) return this.agree();
    this.asking = window;
    if (window.isMinimized()) window.restore();
    window.focus();
    this.stopWaiting = this.shell.clock.after(unheardMs, () => this.cancel());
    // The question goes with its window.
    this.stopFollowing = window.on("closed", () => this.cancel());
    void this.ask(window);
  }

  /** Asks only when a page would lose what was typed there. */
  async closeWindow(window: Window) {
    const { browser, registry } = this.shell;
    const shellWindow = registry.fromWebContents(window.page);
    const hasPages =
      shellWindow && (shellWindow.appTabs.views.size > 0 || browser.placements.in(shellWindow)[0]);
    const hasTyped = hasPages && (await this.listTypedPages([shellWindow])).length > 0;
    if (window.isDestroyed()) return;
    if (hasTyped) this.confirmQuit(window);
    else window.close();
  }

  /** What would end with the program, and not come back. */
  async listLosses(): Promise<Pick<QuitRequest, "endingShells" | "typedPages">> {
    const { daemon, registry } = this.shell;
    const [endingShells, typedPages] = await Promise.all([
      daemon.listEndingShells(),
      this.listTypedPages(registry.getAll()),
    ]);
    return { endingShells, typedPages };
  }

  private async listTypedPages(windows: readonly ShellWindow[]): Promise<string[]> {
    const { browser } = this.shell;
    const titles = windows.flatMap((window) => [
      browser.listTypedPages(browser.placements.in(window)),
      window.appTabs.listTypedPages(),
    ]);
    return (await Promise.all(titles)).flat();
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

  noteShown() {
    this.stopWaiting();
  }

  reset() {
    this.stopWaiting();
    this.stopFollowing();
    this.asking = null;
    this.purpose = {};
  }

  private async ask(window: Window) {
    const losses = await this.listLosses();
    if (this.asking !== window) return;
    const request: QuitRequest = { windowCount: this.shell.registry.getAll().length, ...losses };
    window.page.send("quit:show", request);
  }

  private pickReadyWindow(preferred: Window | null): Window | null {
    const { registry } = this.shell;
    const focused = registry.getFocusedWindow();
    return (
      [preferred, focused, ...registry.getAll().map(({ window }) => window)].find(
        (window) => isReady(window) && !this.hasFailed(window),
      ) ?? focused
    );
  }

  private hasFailed({ page }: Window): boolean {
    return this.shell.registry.fromWebContents(page)?.hasFailed === true;
  }
}

function isReady(window: Window | null): window is Window {
  if (!window || window.isDestroyed()) return false;
  return !window.page.isLoading() && !window.page.isCrashed();
}
