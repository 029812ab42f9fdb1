/*
 * Checks which mode and screen `bootGateState` picks for a set of facts, and what `syncErrorText`
 * makes of engine messages. Each row of the first table names only what differs from a user whose
 * shell can open. It runs twice, without and with a blocking error, so the effect of an error is
 * tested on every screen.
 */
import { expect, test } from "vitest";
import { type BootGateDiagnostics, type BootGateFacts, bootGateState } from "./boot-gate-state.ts";
import { syncErrorText } from "./sync-error-text.ts";

type Changes = Partial<BootGateDiagnostics & BootGateFacts & BootGateFacts["accountGate"]>;

/** A user whose shell can open, but for the changes. */
function stateWith(changes: Changes) {
  // The changes are spread into all three levels: a key takes effect where it belongs, and its
  // copies elsewhere are not read.
  return bootGateState({
    diagnostics: {
      sessionLoading: false,
      hasActiveSession: true,
      activeSessionType: "user",
      syncLocalReady: true,
      syncHasSynced: true,
      syncFirstPrioritySynced: true,
      syncReadyForUI: true,
      spacesReady: true,
      hasSpaces: true,
      currentSpaceId: "home",
      membershipState: "has-spaces",
      ...changes,
    },
    accountGate: {
      fullscreenPickerVisible: false,
      fullscreenCardVisible: true,
      fullscreenCoverVisible: false,
      showLogin: false,
      ...changes,
    },
    computerSessionStarted: false,
    authModalVisible: true,
    createSpaceForced: false,
    awaitsThreadList: false,
    blockingError: null,
    titleRevealed: false,
    mayDatabaseBeHeld: false,
    ...changes,
  });
}

const nobody = { hasActiveSession: false, activeSessionType: null };
const computer = { activeSessionType: "computer" } as const;
/**
 * It takes both to hold the shell back: with `syncHasSynced` alone false it still opens, as one
 * row below shows.
 */
const unsynced = { syncHasSynced: false, syncFirstPrioritySynced: false };
const spaceless = { hasSpaces: false, currentSpaceId: null };
const picker = { fullscreenPickerVisible: true };
const cover = { fullscreenCoverVisible: true };

// Rows with several changes pin the order of the rules. Forcing a new space gives
// `waiting-for-spaces` while the user is unsynced, since the sync rule comes first, and changes
// nothing in a started computer session, which is decided before both.
test.each<[Changes, mode: string, screen: string]>([
  [{}, "ready", "shell"],
  [{ ...picker, sessionLoading: true }, "account-picker", "account-gate"],
  [{ ...picker, showLogin: true }, "logging-in", "account-gate"],
  [{ ...cover, ...nobody }, "opening-session", "account-gate"],
  [cover, "ready", "shell"],
  [{ ...nobody, sessionLoading: true }, "opening-session", "wallpaper"],
  [{ ...nobody, ...unsynced }, "ready", "shell"],
  [computer, "opening-session", "wallpaper"],
  [{ ...computer, ...unsynced, computerSessionStarted: true }, "ready", "shell"],
  [{ ...computer, computerSessionStarted: true, createSpaceForced: true }, "ready", "shell"],
  [{ ...unsynced, syncLocalReady: false }, "opening-session", "wallpaper"],
  [{ ...unsynced, createSpaceForced: true }, "waiting-for-spaces", "wallpaper"],
  [{ ...unsynced, currentSpaceId: null }, "syncing-data", "wallpaper"],
  [{ ...unsynced, ...spaceless, membershipState: "empty" }, "syncing-data", "wallpaper"],
  [{ syncHasSynced: false }, "ready", "shell"],
  [{ createSpaceForced: true }, "create-space", "create-space"],
  [{ awaitsThreadList: true }, "waiting-for-spaces", "wallpaper"],
  [{ spacesReady: false }, "waiting-for-spaces", "wallpaper"],
  [{ membershipState: "empty" }, "ready", "shell"],
  [{ ...spaceless, membershipState: "empty" }, "create-space", "create-space"],
  [{ ...spaceless, membershipState: "unknown" }, "waiting-for-spaces", "wallpaper"],
])("%j is %s on the screen %s", (changes, mode, screen) => {
  // `shellAuthVisible` can follow the screen here because `authModalVisible` is true in the base
  // facts. The account gate may also be in `opening-session`, a loading mode, yet it takes no
  // error, so the case below goes by the screen and not by the mode.
  expect(stateWith(changes)).toMatchObject({
    mode,
    screen,
    accountGateVisible: screen === "account-gate",
    shellAuthVisible: screen === "shell",
    retryable: false,
  });

  // An error takes the place of a loading screen, and of no other.
  expect(stateWith({ ...changes, blockingError: "boom" })).toMatchObject(
    screen === "wallpaper"
      ? { mode: "error", screen, error: "boom", retryable: true, blocksShell: true }
      : { mode, screen, error: null, showLogout: false },
  );
});

// The second message also contains the words of the third, so authentication has to win over the
// network.
test.each([
  ["[Sync-Engine]  Not authenticated", "Could not connect — authentication failed."],
  ["No auth token: fetch failed", "Could not connect — authentication failed."],
  ["fetch failed", "Could not connect — check your internet connection"],
  ["[sync-engine] boom ", "Something went wrong: boom"],
])("tells the engine's %j as %j", (message, text) => {
  expect(syncErrorText(message)).toContain(text);
});
