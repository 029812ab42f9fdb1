import { action, observable, observableRef, when } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { FileTrackingStatus } from "../list/file-tracking-status.ts";
import { type ComputerUpdateState, parseComputerUpdateState } from "../list/update-state.ts";
import type { UpdateStep } from "../list/update-texts.ts";
import { friendlySetupError } from "./friendly-errors.ts";

/** An update that this page has asked for, until the service has answered. */
export interface UpdateRequest {
  action: UpdateStep;
  kind: ComputerUpdateState["kind"];
}

interface Usage {
  usedBytes: number;
  totalBytes: number;
}

/** How busy a computer is. */
export interface ComputerStats {
  cpu: { loadPercent: number };
  memory: Usage;
  disk: Usage[];
}

/** What the page keeps for one computer beside its rows: what has been asked of it, and what it has answered. */
export class ComputerRecord {
  @observableRef accessor updateRequest: UpdateRequest | null = null;
  /** Newer than its row, and null again as soon as that has caught up. */
  @observableRef accessor updateState: ComputerUpdateState | null = null;
  @observableRef accessor fileTrackingStatus: FileTrackingStatus | null = null;
  @observable accessor isFileTrackingLoading = false;
  @observableRef accessor stats: ComputerStats | null = null;
  /** When they were asked for. */
  statsAt = 0;
  @observable private accessor lastSetupError: string | null = null;
  private stopUpdateWatch: Disposer | null = null;
  private stopErrorWatch: Disposer | null = null;

  constructor(
    readonly id: string,
    private readonly runtime: AppRuntime,
  ) {}

  close() {
    this.stopUpdateWatch?.();
    this.stopErrorWatch?.();
  }

  /** Its desktop environment is being installed. */
  get isInstalling(): boolean {
    const { isHere, setup, row } = this;
    const isInstalled = isHere ? setup?.dependenciesInstalled : row?.dependencies_installed;
    const startedAt = isHere
      ? setup?.dependenciesInstallStartedAt
      : row?.dependencies_install_started_at;
    return Boolean(startedAt && !isInstalled);
  }

  /** Why its setup has failed last, in words for the user. */
  get setupError(): string | null {
    return this.hasDisplay || !this.lastSetupError ? null : friendlySetupError(this.lastSetupError);
  }

  /** It is forgotten for good once the computer has a display. */
  @action setSetupError(error: string | null) {
    this.lastSetupError = error;
    this.stopErrorWatch?.();
    this.stopErrorWatch = error
      ? when(
          () => this.hasDisplay,
          () => this.setSetupError(null),
        )
      : null;
  }

  @action setUpdateState(state: ComputerUpdateState | null) {
    this.updateState = state;
    this.stopUpdateWatch?.();
    const hasCaughtUp = () =>
      state !== null && isAsNewAs(parseComputerUpdateState(this.row?.update_state), state);
    this.stopUpdateWatch = state && when(hasCaughtUp, () => this.setUpdateState(null));
  }

  private get hasDisplay(): boolean {
    return Boolean(this.isHere ? this.setup?.displayAvailable : this.row?.display_available);
  }

  private get isHere(): boolean {
    return this.runtime.computerSettings.isCurrentDevice(this.id);
  }

  private get setup() {
    return this.runtime.currentDeviceState.setup;
  }

  private get row(): SqlRow | undefined {
    return this.runtime.computerSettings.rowsById.get(this.id);
  }
}

function isAsNewAs(row: ComputerUpdateState | null, known: ComputerUpdateState): boolean {
  if (!row) return false;
  if (row.lastChangedAt !== null) return row.lastChangedAt >= (known.lastChangedAt ?? 0);
  const columns = [
    "phase",
    "applying",
    "availableVersion",
    "installedAppVersion",
    "progressPercent",
  ] as const;
  return columns.every((column) => row[column] === known[column]);
}
