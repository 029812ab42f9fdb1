import { action, observable } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import type { TerminalTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { PlaceholderTab } from "../../browser/placeholders/tab.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";
import type { TerminalTab } from "./terminal-tab.ts";

export interface RunningShell {
  id: string;
  computerId: string;
  computerLabel?: string;
  cwd?: string | null;
  shell?: string | null;
}

const screenReaderKey = "terminal_screen_reader";

/**
 * Opens shells in tabs. A browser has no terminals, so there the user is offered the desktop program instead, whose
 * store is a `DesktopTerminalStore`.
 */
export class TerminalStore extends EmptyModule {
  /** Whether screen readers find what shells print. It slows them down, and emoji can't be typed there. */
  @observable accessor hasScreenReader = false;

  constructor(protected readonly runtime: AppRuntime) {
    super();
  }

  override init() {
    this.followStorage(screenReaderKey);
  }

  /** The choice is that of all windows. */
  @action followStorage(key: string | null) {
    if (key !== screenReaderKey) return;
    this.hasScreenReader = this.runtime.baseStorage.get(key) === "1";
  }

  toggleScreenReader() {
    this.runtime.baseStorage.set(screenReaderKey, this.hasScreenReader ? "0" : "1");
    this.followStorage(screenReaderKey);
  }

  /** The terminal in the panel at the window's right edge, while that shows. */
  get activeTerminal(): TerminalTab | null {
    return null;
  }

  /** Computers on which a terminal can open. */
  get computers(): readonly ComputerRow[] {
    return [];
  }

  /** Brings back the shell in the panel, or opens one there. */
  showPanel() {}

  hidePanel() {}

  createTab(id: string, config: TerminalTabConfig): TerminalTab {
    // It only names what it points to.
    return new PlaceholderTab(id, config) as unknown as TerminalTab;
  }

  /** Without a computer the user chooses the place in the tab. */
  openTerminal(_options?: { computerId?: string; cwd?: string }): unknown {
    return this.runtime.openDownloadApp("desktop-only");
  }

  /** In the folder of an app or of a mounted folder, as a row of the drive names it. */
  openTerminalForRow(_row: SqlRow): unknown {
    return this.runtime.openDownloadApp("desktop-only");
  }

  /** Shows a shell that runs already. */
  reattachSession(_session: RunningShell): unknown {
    return this.runtime.openDownloadApp("desktop-only");
  }
}
