import { action, compareStructural, computed, observable } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectBrowserProfiles, selectBrowserTabs } from "../../../sync/queries/browser.ts";
import { selectSpaceComputers, selectTerminalSessions } from "../../../sync/queries/computers.ts";
import type { ComputerInfo } from "../../../tools/tool-call-badge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { namesById, SpaceRows } from "../../ground/sync/space-rows.ts";
import { type ComputerDisplayState, canWakeComputer, displayStateOf } from "../computer-states.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import { ComputerActions } from "./computer-actions.ts";
import { ListedComputer } from "./listed-computer.ts";
import { isActivelyUpdating, parseComputerUpdateState } from "./update-state.ts";

export type ComputerRow = SqlRow & ComputerInfo & { id: string };

export type TerminalSessionRow = SqlRow & {
  id: string;
  computer_id: string;
  cwd: string | null;
  shell: string | null;
};

export type BrowserTabRow = SqlRow & {
  id: string;
  computer_id: string;
  session_id: string;
  window_id: string | null;
  index: number | null;
  active: number | null;
  url: string | null;
  title: string | null;
  favicon_url: string | null;
};

export type BrowserProfileRow = SqlRow & {
  id: string;
  name: string;
  computer_id: string | null;
  provider: string;
};

/** The computers of the open space and what runs on them, for all that lists them. Each table is followed once it is read. */
export class ComputerSettingsStore implements RuntimeModule {
  readonly actions: ComputerActions;
  /** Which rows of a tree are open, by the id of each. */
  readonly treeExpanded = observable.map<string, boolean>();
  private readonly computerRows: SpaceRows;
  private readonly terminalRows: SpaceRows;
  private readonly browserTabRows: SpaceRows;
  private readonly browserProfileRows: SpaceRows;
  private readonly latePanel: LatePart<ComputerPanel>;
  /** Computers as they were last listed, to be used again. */
  private listed: ReadonlyMap<string, ListedComputer> = new Map();

  constructor(private readonly runtime: AppRuntime) {
    this.actions = new ComputerActions(runtime);
    this.computerRows = new SpaceRows(runtime, selectSpaceComputers);
    this.terminalRows = new SpaceRows(runtime, selectTerminalSessions);
    this.browserTabRows = new SpaceRows(runtime, selectBrowserTabs);
    this.browserProfileRows = new SpaceRows(runtime, selectBrowserProfiles);
    this.latePanel = new LatePart(async () => {
      const { ComputerPanel } = await import("../panel/computer-panel.ts");
      return new ComputerPanel(runtime);
    });
  }

  init() {}

  close() {
    this.latePanel.close();
    const { browserProfileRows, browserTabRows, computerRows, terminalRows } = this;
    for (const rows of [browserProfileRows, browserTabRows, computerRows, terminalRows]) {
      rows.close();
    }
  }

  /** Null until the first page needs it. */
  get panel(): ComputerPanel | null {
    return this.latePanel.current;
  }

  /** Loads all that only pages about computers need. There is one panel for the life of the page. */
  openPanel(): Promise<ComputerPanel> {
    return this.latePanel.open();
  }

  get computers(): readonly ComputerRow[] {
    return this.computerRows.rows as readonly ComputerRow[];
  }

  /** Whether they have been read once. */
  get isRead(): boolean {
    return this.computerRows.isRead;
  }

  get terminalSessions(): readonly TerminalSessionRow[] {
    return this.terminalRows.rows as readonly TerminalSessionRow[];
  }

  get browserTabs(): readonly BrowserTabRow[] {
    return this.browserTabRows.rows as readonly BrowserTabRow[];
  }

  get browserProfiles(): readonly BrowserProfileRow[] {
    return this.browserProfileRows.rows as readonly BrowserProfileRow[];
  }

  /** This device is listed before its row has come, and knows sooner than that how it stands. */
  @computed get displayComputers(): readonly ComputerRow[] {
    const { computers } = this;
    const device = this.runtime.computer.currentDeviceComputer;
    if (!device) return computers;
    const { id, connection_state, lifecycle_operation, lifecycle_operation_error } = device;
    const live = { connection_state, lifecycle_operation, lifecycle_operation_error };
    const isListed = computers.some((row) => row.id === id);
    if (!isListed) return this.runtime.computer.isRemoved ? computers : [device, ...computers];
    return computers.map((row) => (row.id === id ? { ...row, ...live } : row));
  }

  @computed get rowsById(): ReadonlyMap<string, ComputerRow> {
    return new Map(this.displayComputers.map((row) => [row.id, row]));
  }

  /** The machines among them: a browser that runs somewhere is none. */
  @computed get entries(): readonly ListedComputer[] {
    const { listed } = this;
    const entries = this.machineIds.map((id) => listed.get(id) ?? new ListedComputer(id, this));
    this.listed = new Map(entries.map((entry) => [entry.id, entry]));
    return entries;
  }

  @computed({ equals: compareStructural }) get computerMap(): ReadonlyMap<string, ComputerInfo> {
    return new Map(
      this.displayComputers.map(({ id, label, platform, type }) => [id, { label, platform, type }]),
    );
  }

  @computed({ equals: compareStructural }) get computerLabelMap(): ReadonlyMap<string, string> {
    return namesById(this.displayComputers, "label");
  }

  isCurrentDevice(computerId: string): boolean {
    return computerId === this.runtime.computer.deviceComputerId;
  }

  displayState(computerId: string): ComputerDisplayState {
    const updateState = parseComputerUpdateState(this.rowsById.get(computerId)?.update_state);
    return displayStateOf(
      this.newest(computerId, "lifecycle_operation"),
      this.connectionState(computerId),
      isActivelyUpdating(updateState),
    );
  }

  /** The value of the computer's row, or one that this page has newer than that. */
  newest(computerId: string, column: string): unknown {
    const row = this.rowsById.get(computerId);
    const { instant } = this.runtime;
    return instant.get("computers", computerId, column, row?.[column], Number(row?.updated_at));
  }

  canWake(computerId: string): boolean {
    return canWakeComputer(this.rowsById.get(computerId)?.type);
  }

  /** For who waits for something on it. Settles once it is up, or can't be woken: a toast tells why. */
  async wakeIfAsleep(computerId: string): Promise<void> {
    try {
      const panel = await this.openPanel();
      const card = panel.card(computerId);
      const isAsleep = card?.displayState === "offline" || card?.displayState === "stopped";
      if (isAsleep && card.isProvisioned && card.canWake) {
        await panel.actions.lifecycle.wakeComputer(computerId);
      }
    } catch (error) {
      this.runtime.logger.warn("computers", "A computer could not be woken", { error });
    }
  }

  isTreeExpanded(key: string, byDefault = true): boolean {
    return this.treeExpanded.get(key) ?? byDefault;
  }

  @action toggleTreeExpanded(key: string, byDefault = true) {
    this.treeExpanded.set(key, !this.isTreeExpanded(key, byDefault));
  }

  /** For who reads only once what runs on the computers. */
  async whenRead(): Promise<void> {
    const { browserTabRows, computerRows, terminalRows } = this;
    await Promise.all([browserTabRows, computerRows, terminalRows].map((rows) => rows.whenRead()));
  }

  @computed({ equals: compareStructural }) private get machineIds(): readonly string[] {
    const machines = this.displayComputers.filter(({ type }) => type !== "kernel-computer");
    return machines.map(({ id }) => id);
  }

  /** Of this device nobody knows it sooner than the device itself. */
  private connectionState(computerId: string): unknown {
    const isHere = computerId === this.runtime.computer.currentDeviceComputer?.id;
    if (isHere) return this.rowsById.get(computerId)?.connection_state;
    return this.newest(computerId, "connection_state");
  }
}
