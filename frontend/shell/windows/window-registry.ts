import type { WebContents, Window } from "#platform/desktop/contract.ts";
import { Listeners } from "#shared/runtime/ground/stores/listeners.ts";
import type { Shell } from "../shell.ts";
import { ShellWindow, type ShellWindowOptions } from "./shell-window.ts";

export interface CreatedWindow {
  shellWindow: ShellWindow;
  options: ShellWindowOptions;
}

/** Makes the program's windows, and finds them. */
export class WindowRegistry {
  /** By their ids, the oldest first. */
  readonly windows = new Map<string, ShellWindow>();
  /** Without those that are closing; the one used last comes last. */
  private readonly byLastUse = new Set<ShellWindow>();
  private readonly created = new Listeners<CreatedWindow>();

  constructor(private readonly shell: Shell) {}

  /** Told of every new window before its page loads, whoever has asked for it. */
  onCreated(listener: (created: CreatedWindow) => void) {
    return this.created.add(listener);
  }

  create(options: ShellWindowOptions): ShellWindow {
    // Two pages with one id would write over each other's tabs.
    const id = options.id && !this.windows.has(options.id) ? options.id : undefined;
    const shellWindow = new ShellWindow(this.shell, { ...options, id });
    this.windows.set(shellWindow.id, shellWindow);
    this.byLastUse.add(shellWindow);
    shellWindow.window.on("focus", () => {
      this.byLastUse.delete(shellWindow);
      this.byLastUse.add(shellWindow);
    });
    this.shell.links.attachWindow(shellWindow.window);
    shellWindow.window.on("close", () => {
      this.byLastUse.delete(shellWindow);
      this.shell.tabDrags.noteClose(shellWindow);
      // What the end of the program closes opens with its next start.
      if (!this.shell.windowSessions.isQuitting)
        this.shell.closedWindows.recordCloseFor(shellWindow.id);
    });
    shellWindow.window.on("closed", () => {
      this.destroy(shellWindow.id);
      if (this.windows.size === 0) this.shell.ambient?.close();
    });
    this.shell.windowSessions.trackWindow(shellWindow);
    this.created.send({ shellWindow, options });
    return shellWindow;
  }

  destroy(id: string) {
    const shellWindow = this.windows.get(id);
    this.windows.delete(id);
    shellWindow?.close();
  }

  /** For the window's own page and for those of its views. */
  fromWebContents(page: WebContents | null | undefined): ShellWindow | null {
    if (!page) return null;
    return this.find((each) => each.window.page.id === page.id || each.ownsWebContents(page.id));
  }

  fromTopLevelWindow(window: Window | null | undefined): ShellWindow | null {
    return this.find((each) => each.window.id === window?.id);
  }

  getFocused(): ShellWindow | null {
    return this.fromTopLevelWindow(this.shell.host.windows.focused());
  }

  /** Who gets what needs one window: the focused one, else the oldest. */
  getFocusedOrFirst(): ShellWindow | null {
    return this.getFocused() ?? this.getAll()[0] ?? null;
  }

  getFocusedWindow(): Window | null {
    return this.getFocusedOrFirst()?.window ?? null;
  }

  getAll(): ShellWindow[] {
    return [...this.windows.values()];
  }

  /** The window used last comes first, so it lies above the others. */
  listByLastUse(): ShellWindow[] {
    return [...this.byLastUse].reverse();
  }

  private find(matches: (shellWindow: ShellWindow) => boolean): ShellWindow | null {
    return this.getAll().find(matches) ?? null;
  }
}
