import { t } from "@lingui/core/macro";
import type { ActiveSession } from "../../../types/active-session.ts";
import type { MembershipState } from "../spaces/space-membership.ts";

export type BootGateMode =
  | "account-picker"
  | "logging-in"
  | "opening-session"
  | "syncing-data"
  | "waiting-for-spaces"
  | "create-space"
  | "ready"
  | "error";

export type BootGateScreen = "account-gate" | "wallpaper" | "create-space" | "shell";

export interface BootGateDiagnostics {
  sessionLoading: boolean;
  hasActiveSession: boolean;
  activeSessionType: ActiveSession["type"] | null;
  syncLocalReady: boolean;
  syncHasSynced: boolean;
  syncFirstPrioritySynced: boolean;
  syncReadyForUI: boolean;
  spacesReady: boolean;
  hasSpaces: boolean;
  currentSpaceId: string | null;
  membershipState: MembershipState;
}

/** What the window shows. */
export interface BootGateState {
  mode: BootGateMode;
  screen: BootGateScreen;
  blocksShell: boolean;
  accountGateVisible: boolean;
  accountGateCardVisible: boolean;
  loaderVisible: boolean;
  /** The local database is still at work, in which the service has no part. */
  isOpeningDatabase: boolean;
  title: string | null;
  /** The title, once loading has taken long enough to be worth one. */
  displayTitle: string | null;
  error: string | null;
  retryable: boolean;
  showLogout: boolean;
  diagnostics: BootGateDiagnostics;
  shellAuthVisible: boolean;
}

/** All that the screen depends on. */
export interface BootGateFacts {
  diagnostics: BootGateDiagnostics;
  accountGate: {
    fullscreenPickerVisible: boolean;
    fullscreenCardVisible: boolean;
    fullscreenCoverVisible: boolean;
    showLogin: boolean;
  };
  computerSessionStarted: boolean;
  authModalVisible: boolean;
  createSpaceForced: boolean;
  /** The shell has not been shown to this user yet, and would open on a thread list that loads. */
  awaitsThreadList: boolean;
  /** Shown in place of a loading screen, never of another. */
  blockingError: string | null;
  titleRevealed: boolean;
  /** Some browsers let a tab sleep that has the database open, and no other one gets at it. */
  mayDatabaseBeHeld: boolean;
}

export function isLoadingMode(mode: BootGateMode): boolean {
  return mode === "opening-session" || mode === "syncing-data" || mode === "waiting-for-spaces";
}

export function bootGateState(facts: BootGateFacts): BootGateState {
  const { diagnostics, accountGate } = facts;
  const gateMode = accountGateMode(facts);
  const wanted = gateMode ?? sessionMode(facts);
  const error = !gateMode && isLoadingMode(wanted) ? facts.blockingError : null;
  const mode = error === null ? wanted : "error";
  const blocksShell = isLoadingMode(wanted);
  const screen = gateMode ? "account-gate" : screenOf(mode);
  const { hasActiveSession, sessionLoading, syncLocalReady } = diagnostics;
  const isOpeningDatabase =
    mode === "opening-session" && hasActiveSession && !sessionLoading && !syncLocalReady;
  const syncTitle = mode === "syncing-data" ? t`Syncing your data...` : null;
  const title = isOpeningDatabase ? openingTitle(facts) : syncTitle;
  return {
    mode,
    screen,
    blocksShell,
    accountGateVisible: gateMode !== null,
    accountGateCardVisible:
      accountGate.fullscreenPickerVisible && accountGate.fullscreenCardVisible,
    loaderVisible: blocksShell,
    isOpeningDatabase,
    title,
    displayTitle: facts.titleRevealed ? title : null,
    error,
    retryable: mode === "error",
    // The database may be at work for minutes, or hang.
    showLogout: mode === "error" || (isOpeningDatabase && facts.titleRevealed),
    diagnostics,
    shellAuthVisible: screen === "shell" && facts.authModalVisible,
  };
}

function openingTitle({ mayDatabaseBeHeld }: BootGateFacts): string {
  const title = t`Preparing your data...`;
  if (!mayDatabaseBeHeld) return title;
  return `${title}\n${t`Another tab may hold your data. Show that one, or close it.`}`;
}

/** Null while the account gate does not cover the window. */
function accountGateMode({ accountGate, diagnostics }: BootGateFacts): BootGateMode | null {
  if (accountGate.fullscreenPickerVisible) {
    return accountGate.showLogin ? "logging-in" : "account-picker";
  }
  const isHandingOver = !diagnostics.hasActiveSession && accountGate.fullscreenCoverVisible;
  return isHandingOver ? "opening-session" : null;
}

/** The first rule that holds decides. */
function sessionMode(facts: BootGateFacts): BootGateMode {
  const now = facts.diagnostics;
  if (now.sessionLoading) return "opening-session";
  if (!now.hasActiveSession) return "ready";
  if (now.activeSessionType === "computer") {
    return facts.computerSessionStarted ? "ready" : "opening-session";
  }
  if (!now.syncLocalReady && !now.syncHasSynced) return "opening-session";
  if (!now.syncFirstPrioritySynced) {
    const knowsItsSpace = now.membershipState === "has-spaces" && now.currentSpaceId;
    return knowsItsSpace ? "waiting-for-spaces" : "syncing-data";
  }
  if (facts.createSpaceForced) return "create-space";
  if (now.hasSpaces && now.currentSpaceId && now.spacesReady && !facts.awaitsThreadList) {
    return "ready";
  }
  return now.membershipState === "empty" ? "create-space" : "waiting-for-spaces";
}

function screenOf(mode: BootGateMode): BootGateScreen {
  if (mode === "create-space") return "create-space";
  return mode === "ready" ? "shell" : "wallpaper";
}
