/*
 * Builds the two version rows of a computer, with the update step that each can offer.
 * `runningUpdate` first folds the pending request, the last answer and the stored state into a
 * single update with one `kind`. The row of that kind shows its progress and next step, while the
 * other shows its installed version and at most a check. A pending request, an update being
 * applied or a busy phase disables the buttons of both.
 */
import { t } from "@lingui/core/macro";
import type { ComputerCapabilities } from "../computer-capabilities.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";
import {
  type ComputerUpdateState,
  parseComputerUpdateState,
  type UpdatePhase,
} from "../list/update-state.ts";
import {
  primaryUpdateAction,
  updateActionLabel,
  updateProgressText,
} from "../list/update-texts.ts";
import type { UpdateRequest } from "../panel/computer-record.ts";
import { canCheckComputerUpdates } from "./machine-updates.ts";
import type { SetupRow } from "./setup-row.ts";

type UpdateTarget = ComputerUpdateState["kind"];

/** The next step that a version row offers. */
export interface UpdateOption extends UpdateRequest {
  label: string;
  canCheck: boolean;
  disabled: boolean;
}

export interface VersionContext {
  /**
   * While it is set, both buttons are disabled, whichever program it is for.
   */
  pendingUpdateAction: UpdateRequest | null;
  /** What the service has answered last, until the computer's row says so too. */
  updateStateOverride: ComputerUpdateState | null;
}

/** How an update of one of the two programs stands, with what has just been asked for. */
interface RunningUpdate {
  /**
   * "tovane" when neither a request nor a state names a program.
   */
  kind: UpdateTarget;
  phase: UpdatePhase;
  isApplying: boolean;
  availableVersion: string | null;
  progressPercent: number | null;
}

/** The versions of the desktop program and of the daemon. Only one of them is updated at a time. */
export function versionRows(
  row: ComputerRow,
  capabilities: ComputerCapabilities | null,
  context: VersionContext,
): SetupRow[] {
  const update = runningUpdate(row, context);
  const { kind, phase, isApplying } = update;
  // An update that waits for the next step, in contrast to `isBusy`, where work is under way.
  const isFound = phase === "available" || phase === "downloaded";
  const isBusy = phase === "checking" || phase === "downloading";
  const options = {
    canCheck: canCheckComputerUpdates(row, capabilities),
    disabled: context.pendingUpdateAction !== null || isApplying || isBusy,
  };

  // An error or a found update colours only the row of its own program; the other stays "active".
  const stateOf = (target: UpdateTarget) => {
    if (kind !== target) return "active";
    return phase === "error" ? "error" : isFound ? "warning" : "active";
  };
  const optionOf = (target: UpdateTarget): UpdateOption => {
    const checkLabel = target === "daemon" ? t`Check daemon version` : t`Check app version`;
    // The program that the update isn't about can only be checked, whatever phase the update is
    // in.
    if (kind !== target) return { ...options, action: "check", kind: target, label: checkLabel };
    const label = updateActionLabel({ ...update, checkLabel });
    return { ...options, action: primaryUpdateAction(phase), kind: target, label };
  };

  // One update at a time: that of the daemon is offered, so the program's has to wait.
  const appWaits = kind === "daemon" && isFound;
  // The waiting goes one way: an app update that is found leaves the daemon's button in place.
  return [
    {
      id: "app-version",
      label: t`App version`,
      detail: versionDetail("tovane", row.current_app_version, update),
      state: stateOf("tovane"),
      ...(appWaits
        ? { action: null }
        : { action: "check-update", updateOption: optionOf("tovane") }),
    },
    {
      id: "daemon-version",
      label: t`Daemon version`,
      detail: versionDetail("daemon", row.current_daemon_version, update),
      state: stateOf("daemon"),
      action: "check-update",
      updateOption: optionOf("daemon"),
    },
  ];
}

function runningUpdate(row: ComputerRow, context: VersionContext): RunningUpdate {
  const { pendingUpdateAction: pending } = context;
  // The override replaces the stored state whole; their fields are not merged.
  const state = context.updateStateOverride ?? parseComputerUpdateState(row.update_state);
  // `apply` has no phase of its own. It keeps the phase of the state, such as "downloaded", and
  // shows only through `isApplying`.
  const asked = { check: "checking", download: "downloading", apply: undefined } as const;
  // A request wins over the state. A pending check of the daemon without any state gives kind
  // "daemon" and phase "checking", with version and percentage null.
  return {
    kind: pending?.kind ?? state?.kind ?? "tovane",
    phase: (pending && asked[pending.action]) ?? state?.phase ?? "idle",
    isApplying: pending?.action === "apply" || state?.applying === true,
    availableVersion: state?.availableVersion ?? null,
    progressPercent: state?.progressPercent ?? null,
  };
}

function versionDetail(target: UpdateTarget, installed: unknown, update: RunningUpdate): string {
  const { kind, phase, isApplying, availableVersion, progressPercent } = update;
  const version = installed ? String(installed) : null;
  const isApp = target === "tovane";
  if (kind === target) {
    // With 7.1 installed and 7.2 found, the daemon's row reads "Daemon v7.1 · v7.2 available". If
    // the new version isn't known, the progress text gets its turn instead.
    if (phase === "available" && availableVersion) {
      const current = version ?? t`Unknown`;
      return isApp
        ? t`App v${current} · v${availableVersion} available`
        : t`Daemon v${current} · v${availableVersion} available`;
    }
    // An empty progress text falls through to the installed version, as for the program that isn't
    // being updated.
    const progress = updateProgressText(phase, isApplying, progressPercent);
    if (progress) return progress;
  }
  if (!version) return t`Unknown`;
  return isApp ? t`App v${version}` : t`Daemon v${version}`;
}
