import { action, autorun, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { newTabId } from "../../workspace/tabs/config/tab-types.ts";
import type { DesktopTerminalStore } from "./desktop-terminal-store.ts";
import { TerminalTab } from "./terminal-tab.ts";

/**
 * The shell of this device in the panel at the window's right edge. While that is hidden, or somebody else has the window,
 * the shell goes on.
 */
export class TerminalDock {
  @observableRef accessor terminal: TerminalTab | null = null;
  /** Since it was last out of sight. Each time it gets the keyboard. */
  @observable accessor timesAskedFor = 0;
  /** When full screen hid it. */
  hadKeyboard = false;
  /** Whoever comes next must not get this user's shell. */
  private storageKey = "";
  private stopStoring = () => {};

  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: DesktopTerminalStore,
  ) {}

  /** The last one comes back with all its output, also after a reload. Else one opens in the home folder. */
  @action show() {
    this.timesAskedFor++;
    // Else a web page in the active tab would have it.
    globalThis.window?.tovane?.focus?.workHere();
    if (this.terminal && this.terminal.status !== "exited") return;
    const { computer, session, storage } = this.runtime;
    const computerId = computer.deviceComputerId ?? "";
    const storageKey = `docked_terminal:${session.user?.id}`;
    const sessionId = storage.get(storageKey) ?? crypto.randomUUID();
    const place = { computerId, computerLabel: "", shell: this.store.shellOf(computerId) };
    const config = { type: "terminal", sessionId, isLocal: true, ...place } as const;
    const terminal = new TerminalTab(newTabId(), config, this.runtime, this.store);
    this.hide();
    this.terminal = terminal;
    this.storageKey = storageKey;
    // After its end another shell begins in the same place.
    this.stopStoring = autorun(() => storage.set(storageKey, terminal.sessionId));
  }

  @action hide() {
    this.stopStoring();
    this.terminal?.dispose();
    this.terminal = null;
  }

  kill() {
    this.terminal?.kill();
    this.runtime.storage.remove(this.storageKey);
    this.hide();
  }
}
