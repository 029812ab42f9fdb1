import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { ownValue } from "../../../json.ts";
import type { TerminalTabConfig } from "../../../types/tab-config.ts";
import type { TerminalOpenMode } from "../../../types/terminal.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import { isMacPlatform } from "../../ground/shortcuts/mac-platform.ts";
import { SearchableTab } from "../../workspace/find/searchable-tab.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import type { AsksBeforeClosing, TabCloseConfirm } from "../../workspace/tabs/open-tab.ts";
import type { DesktopTerminalStore } from "./desktop-terminal-store.ts";
import { LocationPicker } from "./location-picker.ts";
import { computerStatusText, sessionStatusText } from "./session-status-text.ts";
import { ShellConnection, type TerminalScreen } from "./shell-connection.ts";
import type { TerminalLocation } from "./terminal-locations.ts";

/** "disconnected" when the shell could not be reached. */
export type TerminalStatus = "connecting" | "active" | "exited" | "disconnected";

/** The shell that a tab shows. */
export interface ShownShell {
  sessionId: string;
  computerId: string;
  computerLabel: string;
  /** Empty for the computer's home. */
  cwd: string;
  shell: string;
  /** It runs on this device, which is reached without the service. */
  isLocal: boolean;
  openMode: TerminalOpenMode;
}

/** A shell as the panes hold it, or at first the choice of a place for it. */
export class TerminalTab extends SearchableTab implements AsksBeforeClosing {
  readonly type = "terminal";
  @observableRef accessor shown: ShownShell;
  /** Null once a place has been chosen. */
  @observableRef accessor picker: LocationPicker | null;
  @observable accessor status: TerminalStatus = "connecting";
  @observable accessor pendingClose = false;
  /** Why the shell could not be reached, in the words of its computer or of the service. */
  @observable accessor failure = "";
  /** The user has opened it, and goes on there before it can be drawn. A start brings others back. */
  @observable accessor isAskedFor = false;
  /** There is no line to the shell. */
  @observable accessor isCutOff = false;
  /** Its shell is being started. */
  @observable private accessor isStarting = false;
  /** What the service does until the shell runs. */
  @observable private accessor phase = "";
  private connection: ShellConnection | null = null;
  private screen: TerminalScreen | null = null;
  /** What was typed before there was a view to draw the shell. */
  private earlyInput = "";
  /** What the shell has left behind at its end: nobody can ask it again. */
  private remains: string | null = null;

  constructor(
    id: string,
    config: TerminalTabConfig,
    runtime: AppRuntime,
    private readonly store: DesktopTerminalStore,
  ) {
    super(id, runtime);
    this.shown = {
      sessionId: config.sessionId,
      computerId: config.computerId,
      computerLabel: config.computerLabel || t`Terminal`,
      cwd: config.cwd ?? "",
      shell: config.shell || "bash",
      isLocal: config.isLocal ?? false,
      openMode: config.openMode === "attach" ? "attach" : "create",
    };
    this.picker = config.phase === "picking" ? new LocationPicker(runtime, store) : null;
  }

  dispose() {
    this.closeFind();
    this.disconnect();
  }

  // ---- what the tab is to its list

  @computed get config(): TerminalTabConfig {
    return { type: "terminal", phase: this.picker ? "picking" : "live", ...this.shown };
  }

  get sessionId(): string {
    return this.shown.sessionId;
  }

  get title(): string {
    const { computerLabel, shell } = this.shown;
    return this.picker ? t`New terminal` : `${computerLabel} · ${shell}`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`Terminal`;
  }

  get tabIcon(): TabIcon {
    return { kind: "static", icon: "terminal" };
  }

  get actions(): PaletteAction[] {
    return this.findCommands("terminal", t`Find in terminal`, this.findKey);
  }

  /** Control and a letter are for the shell. */
  get findKey(): string {
    return isMacPlatform() ? "mod+f" : "mod+shift+f";
  }

  // ---- the shell

  /** Opens a new shell at the place that the user has chosen. */
  async choose(location: TerminalLocation): Promise<void> {
    if (this.isStarting) return;
    this.setStarting(true);
    const shown = await this.store.startAt(location);
    if (shown) this.show(shown);
    // What was typed for this place must not run in another one.
    else this.earlyInput = "";
    this.setStarting(false);
  }

  /** What is typed from now on is for a shell that can't show it yet. */
  get isOpening(): boolean {
    return this.isStarting || (this.picker === null && this.status === "connecting");
  }

  /** What the user waits for. */
  get statusText(): string {
    const computer = this.runtime.computerSettings.displayState(this.shown.computerId);
    const lifecycles = {
      connecting: "creating",
      active: "ready",
      disconnected: "failed",
      exited: "ready",
    } as const;
    return (
      computerStatusText(computer) ??
      (phaseText(this.phase) ||
        sessionStatusText({
          lifecycle: lifecycles[this.status],
          computer,
          isLocal: this.shown.isLocal,
          what: "terminal",
          isLoaded: this.status === "active",
        }))
    );
  }

  /** From now on the shell is drawn there. A second call begins anew with the same shell. */
  connect(screen: TerminalScreen) {
    this.disconnect();
    this.screen = screen;
    if (this.remains !== null) return screen.redraw(this.remains);
    this.connection = new ShellConnection(this, screen, this.store);
    if (this.earlyInput) this.input(this.earlyInput);
    this.earlyInput = "";
  }

  /** The shell goes on. */
  disconnect() {
    this.remains = this.lastDrawing;
    this.screen = null;
    this.connection?.close();
    this.connection = null;
  }

  /** Null while there is a shell that can be asked. */
  get lastDrawing(): string | null {
    return this.status === "exited" ? (this.screen?.drawing ?? this.remains) : null;
  }

  /** What another window has drawn of a shell that has ended. */
  takeOverDrawing(drawing: string) {
    this.remains = drawing;
    this.setStatus("exited");
  }

  input(data: string) {
    if (this.status === "exited" && !this.isStarting) {
      if (data === "\r") this.restart();
    } else if (this.connection) this.connection.input(data);
    else if (!this.picker || this.isStarting) this.earlyInput += data;
  }

  /** Before anything is drawn that could take the key. Enter would choose a place that nobody has seen. */
  typeEarly(key: string) {
    const { picker } = this;
    if (!picker) this.input(key === "Enter" ? "\r" : key === "Backspace" ? "\x7f" : key);
    else if (key === "Backspace") picker.setQuery(picker.query.slice(0, -1));
    else if (key !== "Enter") picker.setQuery(picker.query + key);
  }

  /** The shell is used here, and has the size and colours of this view from now on. */
  adapt() {
    this.connection?.adapt();
  }

  kill() {
    this.connection?.kill();
    this.setStatus("exited");
  }

  @action setStatus(status: TerminalStatus) {
    this.isAskedFor = false;
    this.status = status;
    if (status !== "connecting") this.phase = "";
  }

  @action fail(reason: string) {
    this.failure = reason;
    this.setStatus("disconnected");
  }

  @action setCutOff(isCutOff: boolean) {
    this.isCutOff = isCutOff;
  }

  @action setPhase(phase: string) {
    this.phase = phase;
  }

  /** A new shell goes on below what the last one has left. */
  private restart() {
    const { screen } = this;
    if (!screen) return;
    this.connection?.close();
    this.connection = null;
    // One that ran already would come with a picture of all that there is.
    this.show({ ...this.shown, sessionId: crypto.randomUUID(), openMode: "create" });
    this.connect(screen);
  }

  @action private setStarting(isStarting: boolean) {
    this.isStarting = isStarting;
  }

  @action private show(shown: ShownShell) {
    this.shown = shown;
    this.status = "connecting";
    this.picker = null;
  }

  // ---- closing

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  getCloseConfirm(): TabCloseConfirm | null {
    if (this.picker || !this.pendingClose) return null;
    const { computerLabel: label, isLocal } = this.shown;
    const stay = () => this.setPendingClose(false);
    const close = () => {
      stay();
      this.runtime.panes.closeTabById(this.id, { force: true });
    };
    const kill = () => {
      this.kill();
      close();
    };
    return {
      title: isLocal ? t`Close terminal tab?` : t`Close remote terminal?`,
      subtitle: isLocal
        ? t`This terminal is still running on ${label}. Close Tab keeps it running in the background. You can always find it again later in Settings.`
        : t`This terminal is still running on ${label}. Close Tab keeps it running remotely. You can always find it again later in Settings.`,
      options: [
        { id: "cancel", label: t`Cancel`, kind: "cancel", hotkey: "escape", run: stay },
        { id: "keep-running", label: t`Keep running`, kind: "default", run: close },
        { id: "kill", label: t`Kill terminal`, kind: "destructive", hotkey: "enter", run: kill },
      ],
    };
  }
}

/** Empty for a phase that this client does not know. */
function phaseText(phase: string): string {
  const texts = {
    waking_sandbox: t`Waking computer…`,
    starting_terminal: t`Starting terminal…`,
    opening_terminal: t`Opening terminal…`,
    connecting_terminal: t`Connecting…`,
  };
  return ownValue<Record<string, string>>(texts, phase) ?? "";
}
