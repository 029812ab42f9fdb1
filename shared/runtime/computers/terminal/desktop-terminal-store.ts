/*
 * Turns a request for a terminal into a tab and gives that tab the link to its shell. Requests for
 * a given computer or a folder row go through `start`, which builds the shell's config, and
 * `openTab` hands that config to the pane navigation. Without a computer the tab opens in the
 * phase "picking", and its shell comes later through `startAt`. A running session skips `start`
 * and is attached with the id it has. `openLink` then reads `isLocal` from the config, so whether
 * a shell counts as local is settled when its config is made, not when its link opens.
 */
import { t } from "@lingui/core/macro";
import { action, computed } from "mobx";
import { parseRecord, recordOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { toError } from "../../../to-error.ts";
import type { TerminalTabConfig } from "../../../types/tab-config.ts";
import type { TerminalSessionSpec } from "../../../types/terminal.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { canWakeComputer } from "../computer-states.ts";
import type { DesktopComputer } from "../device/desktop-computer.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";
import { openDeviceShell } from "./device-shell.ts";
import { RecentLocations } from "./recent-locations.ts";
import type { ShellLink, ShellListener, ShellPlace } from "./shell-link.ts";
import { TerminalChannel } from "./terminal-channel.ts";
import { TerminalDock } from "./terminal-dock.ts";
import { folderLocation, type TerminalLocation } from "./terminal-locations.ts";
import { type RunningShell, TerminalStore } from "./terminal-store.ts";
import { type ShownShell, TerminalTab } from "./terminal-tab.ts";

/** Opens shells on this device and on all other computers of the open space. */
export class DesktopTerminalStore extends TerminalStore {
  readonly recent: RecentLocations;
  readonly dock: TerminalDock;
  private readonly channel: TerminalChannel;

  constructor(runtime: AppRuntime) {
    super(runtime);
    this.recent = new RecentLocations(runtime);
    // The dock receives a store whose `channel` is not set yet, so its constructor must not open a
    // link to another computer.
    this.dock = new TerminalDock(runtime, this);
    this.channel = new TerminalChannel(runtime);
  }

  override close() {
    this.dock.hide();
    this.channel.close();
  }

  override get activeTerminal(): TerminalTab | null {
    return this.dock.terminal;
  }

  @computed override get computers(): readonly ComputerRow[] {
    return this.runtime.computerSettings.displayComputers.filter((row) => this.isOffered(row));
  }

  override showPanel() {
    this.dock.show();
  }

  override hidePanel() {
    this.dock.hide();
  }

  override createTab(id: string, config: TerminalTabConfig): TerminalTab {
    return new TerminalTab(id, config, this.runtime, this);
  }

  override async openTerminal({ computerId, cwd }: { computerId?: string; cwd?: string } = {}) {
    if (!this.runtime.space.currentSpaceId) return;
    // An empty id counts as none and leads to the picker as well.
    if (!computerId) return this.openTab({ phase: "picking" });
    const shown = await this.start(computerId, cwd);
    // Null means that the computer is unknown or that the spawn failed, which has shown its toast
    // by then; no empty tab is left behind.
    if (shown) this.openTab(shown);
  }

  override async openTerminalForRow(row: SqlRow) {
    const { space, toast } = this.runtime;
    // The lookup has just the computers that are offered, so one that is hidden or out of reach is
    // not passed on for the folder.
    const byId = new Map(this.computers.map((computer) => [computer.id, computer]));
    const location = folderLocation(row, byId);
    if (!location) {
      toast.error(t`No available computer for this folder — open it on a computer first`);
      return;
    }
    // Noted before the start, so the folder counts as recent even when its shell fails to start.
    this.recent.add(space.currentSpaceId, location.key);
    const shown = await this.start(location.computerId, location.cwd, location.label);
    if (shown) this.openTab(shown);
  }

  override reattachSession({ id: sessionId, computerId, cwd, shell, ...session }: RunningShell) {
    const { computerLabelMap } = this.runtime.computerSettings;
    // The session runs already, so nothing is spawned and no new id is made; "attach" tells the
    // link so. An empty `cwd` or `shell` becomes undefined here.
    this.openTab({
      sessionId,
      computerId,
      computerLabel: session.computerLabel ?? computerLabelMap.get(computerId),
      cwd: cwd || undefined,
      shell: shell || undefined,
      isLocal: this.isHere(computerId),
      openMode: "attach",
    });
  }

  /** The shell for a tab whose user has chosen the place; null when none could be started. */
  startAt({ key, kind, label, computerId, cwd }: TerminalLocation): Promise<ShownShell | null> {
    this.recent.add(this.runtime.space.currentSpaceId, key);
    // Only a folder gives the tab its own label. For any other kind `start` falls back to the
    // computer's label, then to "Terminal".
    return this.start(computerId, cwd, kind === "folder" ? label : undefined);
  }

  /** A computer that lacks it starts its own. */
  shellOf(computerId: string): string {
    // An id without a row gives an undefined platform and so "bash", instead of throwing.
    const { platform } = this.runtime.computerSettings.rowsById.get(computerId) ?? {};
    return platform === "darwin" ? "zsh" : "bash";
  }

  openLink(
    { isLocal }: ShownShell,
    spec: TerminalSessionSpec,
    place: ShellPlace,
    listener: ShellListener,
  ): ShellLink {
    if (isLocal) return openDeviceShell(this.device, spec, place, listener);
    return this.channel.open(spec, place, listener);
  }

  private get device(): DesktopComputer {
    // The cast is not checked at run time. Both uses in this class come after `isLocal` has been
    // found true.
    return this.runtime.computer as DesktopComputer;
  }

  private isHere(computerId: string): boolean {
    const { deviceComputerId, localControlAvailable } = this.runtime.computer;
    // The right id alone is not enough: while local control is unavailable, even this device's
    // shells are treated as those of another computer and go through the channel.
    return localControlAvailable && computerId === deviceComputerId;
  }

  private isOffered({ id, config, connection_state, lifecycle_operation, type }: ComputerRow) {
    if (lifecycle_operation === "unlinked") return false;
    const isDevice = id === this.runtime.computer.deviceComputerId;
    const canWake = canWakeComputer(type);
    // This device is judged by local control alone: with `connection_state` "online" but no local
    // control it is not offered. Any other computer may be offline, as long as its type can be
    // woken.
    const isReachable = isDevice ? this.isHere(id) : connection_state === "online" || canWake;
    const { show } = recordOf(parseRecord(config)?.terminals);
    // A boolean in the config outranks the type: `show: false` hides a "device", and `show: true`
    // offers a type that is hidden by default.
    const isShown = typeof show === "boolean" ? show : type === "vorn-sandbox" || type === "device";
    return isReachable && isShown;
  }

  /** A shell of this device runs from now on, any other one as soon as its tab asks for it. */
  private async start(
    computerId: string,
    cwd?: string,
    label?: string,
  ): Promise<ShownShell | null> {
    // Looks among all rows, not just the offered ones, so a computer that the list leaves out can
    // still be started by its id.
    const computer = this.runtime.computerSettings.rowsById.get(computerId);
    if (!computer) return null;
    const shell = this.shellOf(computerId);
    const isLocal = this.isHere(computerId);
    // Here the shell is spawned at once and brings its own id. For another computer just an id is
    // made up and nothing is sent, so this cannot fail; the link starts the shell under that id
    // later.
    const session = isLocal
      ? await this.device.spawnLocalTerminal({ cwd, shell }).catch((error) => {
          this.runtime.toast.error(toError(error).message || t`Failed to connect to terminal`);
          return null;
        })
      : { id: crypto.randomUUID() };
    return (
      session && {
        sessionId: session.id,
        computerId,
        computerLabel: label ?? computer.label ?? t`Terminal`,
        cwd: cwd ?? "",
        shell,
        isLocal,
        openMode: "create",
      }
    );
  }

  @action private openTab(shown: Partial<TerminalTabConfig>) {
    // The empty strings stand in for what a tab in the phase "picking" does not know yet; they
    // come first so that `shown` overrides them.
    const config = { sessionId: "", computerId: "", computerLabel: "", ...shown };
    const { navigation } = this.runtime.panes;
    const tab = navigation.openResource({ config: { type: "terminal", ...config } });
    if (tab) tab.isAskedFor = true;
  }
}
