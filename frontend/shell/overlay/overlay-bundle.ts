import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { ShellWindowModule } from "../windows/window-modules.ts";
import { OverlayHost } from "./overlay-host.ts";
import { PanelKeyboard } from "./panel-keyboard.ts";

/** What a window shows above all its views. */
export class OverlayBundle implements ShellWindowModule {
  host: OverlayHost | null = null;
  private keyboard: PanelKeyboard | null = null;
  private shellWindow: ShellWindow | null = null;

  constructor(private readonly shell: Shell) {}

  init(shellWindow: ShellWindow) {
    this.shellWindow = shellWindow;
    this.keyboard = new PanelKeyboard(shellWindow);
  }

  close() {
    this.host?.close();
    this.host = null;
    this.shellWindow = null;
  }

  /** Null for a window that has closed. */
  ensureHost(): OverlayHost | null {
    const { shellWindow, keyboard } = this;
    if (!shellWindow || !keyboard || shellWindow.window.isDestroyed()) return null;
    this.host ??= new OverlayHost(this.shell, shellWindow, keyboard);
    return this.host;
  }
}
