/*
 * Turns a computer's database row, and what is known beside it, into the rows of its setup
 * section. `buildComputerSetupRows` parses the capabilities, settles once whether the device's
 * live report or the stored columns count, and then asks one small function per topic, each under
 * its own condition. Those functions return plain data, with an action only named and not carried
 * out. `setupVisibility` answers from the stored row alone, so a live report doesn't change it.
 * `buildAppLifecycleSetupRow` stands apart from that list and is called on its own.
 */
import { t } from "@lingui/core/macro";
import { textOf } from "../../../json.ts";
import type { CurrentDeviceSnapshot } from "../../../types/computer-line.ts";
import { type ComputerCapabilities, parseComputerCapabilities } from "../computer-capabilities.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";
import {
  canEnableFileTracking,
  type FileTrackingStatus,
  fileTrackingApprovalElsewhereText,
  fileTrackingReason,
  fileTrackingStatusLabel,
} from "../list/file-tracking-status.ts";
import type { AppLifecycleAction, AppLifecycleState } from "../panel/app-lifecycle.ts";
import { isMachineComputer, supportsComputerUpdates } from "./machine-updates.ts";
import type { SetupRow } from "./setup-row.ts";
import { type VersionContext, versionRows } from "./version-rows.ts";

/** What is known of a computer beside its row. */
export interface SetupContext extends VersionContext {
  /** What its desktop needs is being installed. */
  installing: boolean;
  /**
   * Lets `liveSetup` count, and allows what has to happen at the computer itself: opening the
   * folder and approving file tracking.
   */
  isLocalDevice: boolean;
  /**
   * Becomes the detail of the desktop row as it is, and comes before everything but the wait for
   * the live report.
   */
  setupError: string | null;
  fileTrackingStatus: FileTrackingStatus | null;
  fileTrackingLoading: boolean;
  /** What this device's own program says, which is newer than its row. */
  liveSetup: CurrentDeviceSnapshot["setup"];
  /**
   * Matters only on this device and while `liveSetup` is still empty; a report that has come wins.
   */
  liveSetupWaiting: boolean;
}

/** The row's columns, or in their place what the device itself says. */
interface DesktopSetup {
  hasDependencies: boolean;
  hasDisplay: boolean;
  /**
   * In a live report this takes a start time while dependencies are missing; otherwise it is the
   * context's `installing`.
   */
  isInstalling: boolean;
  autoLogin: string | undefined;
  osUsername: string | undefined;
}

/** What the computer needs, or offers, for the agent to work on it. */
export function buildComputerSetupRows(row: ComputerRow, context: SetupContext): SetupRow[] {
  const capabilities = parseComputerCapabilities(row.config);
  const setup = desktopSetup(row, context);
  // The order here is the order of the list. Without a user name there is no user row, and so no
  // login row either, whatever `autoLogin` says.
  return [
    ...(row.platform === "linux" ? [desktopRow(setup, context)] : []),
    ...(setup.osUsername ? [userRow(setup.osUsername, setup.autoLogin)] : []),
    ...(capabilities?.workspacePath.show ? [workspaceRow(row, capabilities, context)] : []),
    ...(supportsComputerUpdates(row, capabilities) ? versionRows(row, capabilities, context) : []),
    ...(isMachineComputer(row) ? [fileTrackingRow(row, context)] : []),
  ];
}

/** How the desktop program on the computer stands; null for a computer that doesn't say. */
export function buildAppLifecycleSetupRow(
  state: AppLifecycleState | null,
  lifecycleAction: AppLifecycleAction | null,
): SetupRow | null {
  if (!state || !lifecycleAction) return null;
  // `looks[state]` compiles only while each lifecycle state has an entry here, so a new state
  // needs one too.
  const looks = {
    open: { detail: t`Connected`, state: "active" },
    starting: { detail: t`Starting…`, state: "loading" },
    closed: { detail: t`Closed`, state: "warning" },
    "crash-looping": { detail: t`Crash-looping`, state: "warning" },
  } as const;
  const label = t`Tovane app`;
  return { id: "app-lifecycle", label, ...looks[state], action: null, lifecycleAction };
}

/** Whether the setup of a computer is worth a section, and whether its folder is shown there. */
export function setupVisibility(row: ComputerRow) {
  if (!isMachineComputer(row)) return { showSection: false, showWorkspacePath: false };
  // Null capabilities give undefined, which the comparison turns into a plain false.
  const showWorkspacePath = parseComputerCapabilities(row.config)?.workspacePath.show === true;
  const isDesktopReady = Boolean(row.dependencies_installed && row.display_available);
  const showSection =
    showWorkspacePath ||
    needsLogin(textOf(row.auto_login)) ||
    (row.platform === "linux" && !isDesktopReady) ||
    Boolean(row.os_username);
  return { showSection, showWorkspacePath };
}

function desktopSetup(row: ComputerRow, context: SetupContext): DesktopSetup {
  // A live report replaces the columns as a whole, even where it is empty. If its `autoLogin` is
  // null, no login row appears, though the column may still say "configured".
  const live = context.isLocalDevice && context.liveSetup;
  if (live) {
    // A start time that remains after the installation doesn't count as installing, because the
    // dependencies are there by then.
    return {
      hasDependencies: live.dependenciesInstalled,
      hasDisplay: live.displayAvailable,
      isInstalling: !live.dependenciesInstalled && live.dependenciesInstallStartedAt !== null,
      autoLogin: live.autoLogin ?? undefined,
      osUsername: live.osUsername,
    };
  }
  return {
    hasDependencies: Boolean(row.dependencies_installed),
    hasDisplay: Boolean(row.display_available),
    isInstalling: context.installing,
    autoLogin: textOf(row.auto_login),
    osUsername: textOf(row.os_username),
  };
}

/**
 * The first check that fits decides, so their order is the rule. With dependencies stored, no
 * display and `installing` set, for example, the row says "Installing…" and not "No display".
 */
function desktopRow(setup: DesktopSetup, context: SetupContext): SetupRow {
  const { hasDependencies, hasDisplay, isInstalling } = setup;
  // `rest` is spread last so that a branch can replace the null action.
  const rowWith = (rest: Pick<SetupRow, "detail" | "state"> & Partial<SetupRow>): SetupRow => ({
    id: "desktop-setup",
    label: t`Desktop environment`,
    action: null,
    ...rest,
  });
  const isWaiting = context.isLocalDevice && context.liveSetupWaiting && !context.liveSetup;
  if (isWaiting) return rowWith({ detail: t`Checking…`, state: "loading" });
  if (context.setupError) {
    // Trying again is offered only with no display, no dependencies and no installation under way;
    // otherwise the error stands without a button.
    const canInstall = !hasDisplay && !hasDependencies && !isInstalling;
    const action = canInstall ? "install-deps" : null;
    return rowWith({ detail: context.setupError, state: "error", action });
  }
  // A display is enough for "Ready", even if the dependencies aren't marked as installed.
  if (hasDisplay) return rowWith({ detail: t`Ready`, state: "active" });
  if (isInstalling) return rowWith({ detail: t`Installing…`, state: "loading" });
  if (hasDependencies) return rowWith({ detail: t`No display`, state: "warning" });
  return rowWith({ detail: t`Needs setup`, state: "warning", action: "install-deps" });
}

function userRow(name: string, autoLogin: string | undefined): SetupRow {
  const row = { id: "system-user", label: t`System user`, detail: name, action: null } as const;
  // Spreading false adds nothing, so without a login `children` is absent and not an empty list.
  return {
    ...row,
    state: "default",
    ...(needsLogin(autoLogin) && { children: [loginRow(autoLogin)] }),
  };
}

/**
 * `userRow` calls this only when `needsLogin` holds, so any value other than "configured" is taken
 * as a missing password.
 */
function loginRow(autoLogin: string | undefined): SetupRow {
  if (autoLogin === "configured") {
    const label = t`Authenticated`;
    return { id: "auth-status", label, detail: null, state: "active", action: "revoke-auto-login" };
  }
  return {
    id: "auth-status",
    label: t`Password needed`,
    detail: t`Click to provide`,
    state: "warning",
    action: "provide-password",
  };
}

/** The computer can log its user in by itself after a restart, or could. */
function needsLogin(autoLogin: string | undefined): boolean {
  // Any other non-empty value counts, including one that this code doesn't know; `loginRow` then
  // asks for a password.
  return Boolean(autoLogin) && autoLogin !== "not_applicable";
}

function workspaceRow(
  row: ComputerRow,
  { workspacePath }: ComputerCapabilities,
  { isLocalDevice }: SetupContext,
): SetupRow {
  // An empty path becomes null too, so that `??` below reaches its fallback text.
  const path = textOf(row.workspace_path) || null;
  const canOpen = isLocalDevice && path;
  // Changing comes before opening: where the path can be edited, "open-workspace" isn't offered
  // even on this device. A path that is still unknown can be changed as well.
  return {
    id: "workspace-path",
    label: t`Space path`,
    detail: path ?? (isLocalDevice ? t`Syncing…` : t`Unknown`),
    state: path ? "default" : isLocalDevice ? "loading" : "warning",
    action: workspacePath.canEdit ? "change-workspace" : canOpen ? "open-workspace" : null,
  };
}

function fileTrackingRow(row: ComputerRow, context: SetupContext): SetupRow {
  const { fileTrackingStatus: status, fileTrackingLoading: isLoading, isLocalDevice } = context;
  const isOn = status?.state === "enabled";
  const canEnable = canEnableFileTracking(status);
  const common = { id: "file-tracking", label: t`File tracking` } as const;
  // Loading covers the known state only in the look of the row; the action still follows the
  // status.
  const state = isLoading ? "loading" : isOn ? "active" : "default";

  // Only whoever sits at the computer can allow it there.
  if (canEnable && status?.needsLocalApproval && !isLocalDevice) {
    const detail = fileTrackingApprovalElsewhereText(row.label ?? "");
    return { ...common, detail, state, action: null };
  }
  // Turning off is considered first. The action is null only when tracking is neither on nor can
  // be enabled.
  return {
    ...common,
    detail: fileTrackingStatusLabel(status, isLoading),
    tooltip: fileTrackingReason(status) ?? undefined,
    state,
    action: isOn ? "disable-file-tracking" : canEnable ? "enable-file-tracking" : null,
  };
}
