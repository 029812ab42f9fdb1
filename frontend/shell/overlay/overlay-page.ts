import type { View, WebContents } from "#platform/desktop/contract.ts";
import { guardNavigation } from "../links/guard-navigation.ts";
import { offerPageMenu } from "../menus/page-menu.ts";
import type { Shell } from "../shell.ts";
import { abortedCode } from "../windows/loading/recovery-rules.ts";
import { isShellPageUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const path = "/overlay/index.html";

/** Most pages answer again by themselves. */
const unresponsiveMs = 5000;

/** For a document whose scripts have failed; panels that are asked for wait as long. */
const longestStartMs = 15_000;

/** A server that restarts would else be asked without end. */
const firstPauseMs = 250;
const longestPauseMs = 30_000;

interface Owner {
  /** The page has begun anew, and knows of no panel. */
  onReady(): void;
  /** Whatever it has drawn is gone. It loads anew by itself. */
  onLost(reason: string): void;
}

/** The page that draws the panels of a window: it is loaded, kept to its own address, and brought back. */
export class OverlayPage {
  readonly view: View;
  private readonly page: WebContents;
  private ready = pending();
  private failures = 0;
  private cancelRecovery: (() => void) | null = null;
  private cancelReload: (() => void) | null = null;

  constructor(
    private readonly shell: Shell,
    shellWindow: ShellWindow,
    private readonly owner: Owner,
  ) {
    this.view = shell.host.windows.createView(shellWindow.window, {
      role: "overlay",
      bridge: shell.bridgeScripts.overlay,
      backgroundThrottling: false,
    });
    this.page = this.view.page;
    shellWindow.keys.follow(this.page, "panels");
    offerPageMenu(shell, this.page, () => this.view.getBounds());
    guardNavigation(
      this.page,
      (url) => isShellPageUrl(url, shell.environment) && new URL(url).pathname === path,
      (url) => shellWindow._openUrl(url),
    );
    this.followPage();
    this.load();
  }

  /** What is sent while the page loads waits for it, in order. */
  async send(channel: string, payload: unknown) {
    while (!this.ready.isOver && !this.page.isDestroyed()) await this.ready.promise;
    this.sendNow(channel, payload);
  }

  sendNow(channel: string, payload: unknown) {
    if (!this.page.isDestroyed()) this.page.send(channel, payload);
  }

  /** Resolves when it has taken all that was sent so far. */
  async isIdle() {
    if (!this.page.isDestroyed()) await this.page.executeJavaScript("0").catch(() => {});
  }

  /** Its scripts listen now. */
  noteReady() {
    this.failures = 0;
    this.stopWaiting();
    this.owner.onReady();
    this.ready.end();
  }

  reload() {
    this.beginLoading();
    this.page.reloadIgnoringCache();
  }

  close() {
    this.stopWaiting();
    this.cancelReload?.();
    this.ready.end();
    if (!this.page.isDestroyed()) this.page.close();
  }

  private load() {
    // How it goes is told by events.
    this.page.loadURL(shellPageUrl(this.shell.environment, path)).catch(() => {});
  }

  private beginLoading() {
    if (this.ready.isOver) this.ready = pending();
  }

  /** Any document here gets a bridge that answers dialogs, and sees what is typed in them. */
  private followPage() {
    const { page } = this;
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) this.beginLoading();
    });
    page.on("did-fail-load", (code, _text, _url, isMainFrame) => {
      if (isMainFrame && code !== abortedCode) this.recover("did-fail-load");
    });
    page.on("render-process-gone", ({ reason }) => {
      if (reason !== "clean-exit") this.recover("render-process-gone");
    });
    page.on("did-finish-load", () => {
      if (!this.ready.isOver) this.recoverAfter(longestStartMs, "did-not-start");
    });
    page.on("unresponsive", () => this.recoverAfter(unresponsiveMs, "unresponsive"));
    page.on("responsive", () => this.stopWaiting());
  }

  private recoverAfter(ms: number, reason: string) {
    this.cancelRecovery ??= this.shell.clock.after(ms, () => this.recover(reason));
  }

  private stopWaiting() {
    this.cancelRecovery?.();
    this.cancelRecovery = null;
  }

  private recover(reason: string) {
    if (this.page.isDestroyed()) return;
    this.stopWaiting();
    this.beginLoading();
    this.owner.onLost(reason);
    console.warn(`[overlay-host] ${reason}; released host and reloading`);
    const pause = Math.min(firstPauseMs * 2 ** this.failures, longestPauseMs);
    this.failures++;
    this.cancelReload?.();
    this.cancelReload = this.shell.clock.after(pause, () => this.load());
  }
}

interface Pending {
  readonly promise: Promise<void>;
  isOver: boolean;
  end(): void;
}

function pending(): Pending {
  let resolve = () => {};
  const promise = new Promise<void>((end) => {
    resolve = end;
  });
  const wait: Pending = {
    promise,
    isOver: false,
    end() {
      wait.isOver = true;
      resolve();
    },
  };
  return wait;
}
