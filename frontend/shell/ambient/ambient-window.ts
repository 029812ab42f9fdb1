import type { Window } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { AmbientAction, AmbientLivePatch, AmbientSnapshot } from "#shared/types/ambient.ts";
import type { AmbientPiece } from "#shared/types/ambient-page.ts";
import { guardNavigation } from "../links/guard-navigation.ts";
import type { Shell } from "../shell.ts";
import { abortedCode } from "../windows/loading/recovery-rules.ts";
import { documentUrl, isShellPageUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";

const path = "/ambient/index.html";

const retryMs = 400;
const mostRetries = 8;

/** After these the user types in the window, or goes on with what they did. */
const keyboardAfter: { [Type in AmbientAction["type"]]?: "here" | "back" } = {
  enterText: "here",
  newThread: "here",
  submit: "back",
  enterListen: "back",
  dismiss: "back",
};

/** What the pointer is over. */
export interface PointerPlace {
  overChrome: boolean;
  focusable: boolean;
}

/** Where the pointer is over nothing, it reaches what lies beneath, and the page still hears where it is. */
export function pointerForAmbientHit({ overChrome, focusable }: PointerPlace) {
  return { ignoreMouse: !overChrome, focusable: overChrome && focusable };
}

/** The voice assistant's window. It floats above all programs, and takes no more of the display than its pieces need. */
export class AmbientWindow {
  readonly window: Window;
  private snapshot: AmbientSnapshot | null = null;
  private pointer: ReturnType<typeof pointerForAmbientHit> | null = null;
  private isLoaded = false;
  /** The shortcut was pressed before the page had loaded. */
  private isCalled = false;
  private retries = 0;
  private cancelRetry: Disposer | null = null;
  private readonly stopFollowingDisplay: Disposer;
  /** Lets go of what was typed after the key that opens and closes the text box. */
  private releaseKeys = () => {};
  /** The page has crashed while the user typed in it. */
  private keepsKeys = false;

  constructor(private readonly shell: Shell) {
    const { host, environment, bridgeScripts } = shell;
    const isMac = environment.platform === "darwin";
    const area = () => host.screen.primaryDisplay().workArea;
    this.window = host.windows.create({
      ...area(),
      show: false,
      panel: true,
      frame: false,
      transparent: true,
      // Of its pieces until they are painted.
      backgroundColor: "#242424",
      hasShadow: false,
      resizable: false,
      movable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      focusable: false,
      acceptFirstMouse: true,
      onCloseRequest() {},
      page: {
        role: "ambient",
        bridge: bridgeScripts.ambient,
        backgroundThrottling: false,
        autoplay: true,
      },
    });
    const { window } = this;
    window.setAlwaysOnTop(true, "screen-saver");
    window.setVisibleOnAllWorkspaces(true);
    if (isMac) window.setHiddenInMissionControl(true);
    this.setInteractive({ overChrome: false, focusable: false });
    for (const event of ["focus", "blur"] as const) window.on(event, () => this.releaseKeys());
    this.stopFollowingDisplay = host.screen.on("display-metrics-changed", () =>
      window.setBounds(area()),
    );
    this.followPage();
    this.load();
  }

  close() {
    this.cancelRetry?.();
    this.stopFollowingDisplay();
    this.releaseKeys();
    if (!this.window.isDestroyed()) this.window.destroy();
  }

  show(snapshot: AmbientSnapshot) {
    const { window, snapshot: last } = this;
    if (snapshot === last) return;
    this.snapshot = snapshot;
    window.page.send("ambient:snapshot", snapshot);
    if (!window.isVisible()) window.showInactive();
    // What is typed would reach nothing.
    if (last?.showComposer && !snapshot.showComposer) this.moveKeyboard("back");
  }

  showLive(patch: AmbientLivePatch) {
    this.window.page.send("ambient:live", patch);
  }

  /** Resolves when what is typed next reaches whom it is for. */
  toggleText(): Promise<void> {
    const { window } = this;
    if (!window.isVisible()) return Promise.resolve();
    return new Promise((resolve) => {
      this.releaseKeys = resolve;
      if (this.isLoaded) window.page.send("ambient:hotkey", "toggleText");
      else this.isCalled = true;
    });
  }

  moveKeyboardAfter({ type }: AmbientAction) {
    const place = keyboardAfter[type];
    if (place) this.moveKeyboard(place);
  }

  setInteractive(place: PointerPlace) {
    const { window, pointer: last } = this;
    const { ignoreMouse, focusable } = pointerForAmbientHit(place);
    if (last?.ignoreMouse === ignoreMouse && last.focusable === focusable) return;
    this.pointer = { ignoreMouse, focusable };
    window.setIgnoreMouse(ignoreMouse, { forward: true });
    window.setFocusable(focusable);
  }

  setPieces(pieces: AmbientPiece[]) {
    const { window } = this;
    window.setPieces(pieces);
    // Beside the one in the corner there is the text box, which has the cursor again.
    if (!this.keepsKeys || pieces.length < 2) return;
    this.keepsKeys = false;
    window.page.focus();
  }

  private moveKeyboard(place: "here" | "back") {
    const { window } = this;
    const isHere = place === "here";
    if (window.isFocused() === isHere) this.releaseKeys();
    else if (isHere) window.focus();
    else window.blur();
  }

  private followPage() {
    const { page } = this.window;
    guardNavigation(
      page,
      (url) => isShellPageUrl(url, this.shell.environment) && new URL(url).pathname === path,
      () => {},
    );
    page.on("mouse-down", () => {
      if (this.pointer?.focusable) this.moveKeyboard("here");
    });
    page.on("did-fail-load", (code, text, url, isMainFrame) => {
      if (!isMainFrame || code === abortedCode) return;
      console.error("[ambient] did-fail-load", text, url);
      this.retry("did-fail-load");
    });
    page.on("did-finish-load", () => {
      if (documentUrl(page).startsWith("chrome-error:")) return this.retry("chrome-error");
      this.retries = 0;
      this.isLoaded = true;
      if (this.snapshot) page.send("ambient:snapshot", this.snapshot);
      if (this.isCalled) page.send("ambient:hotkey", "toggleText");
      this.isCalled = false;
    });
    page.on("render-process-gone", ({ reason }) => {
      if (reason === "clean-exit") return;
      this.isLoaded = false;
      this.window.setPieces([]);
      if (this.window.isFocused()) {
        this.keepsKeys = true;
        this.window.keepKeysInHostPage();
      }
      this.retry("render-process-gone");
    });
  }

  private load() {
    // How it goes is told by events.
    this.window.page.loadURL(shellPageUrl(this.shell.environment, path)).catch(() => {});
  }

  private retry(reason: string) {
    if (this.window.isDestroyed() || this.cancelRetry || this.retries >= mostRetries) return;
    this.retries++;
    console.warn(`[ambient] retrying load after ${reason} (${this.retries}/${mostRetries})`);
    this.cancelRetry = this.shell.clock.after(retryMs, () => {
      this.cancelRetry = null;
      this.load();
    });
  }
}
