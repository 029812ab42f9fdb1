/*
 * Checks which setup rows a computer gets and what each row says, by building them from a database
 * row and a context. The fixtures `cloud` and `device` give the row, `nothingKnown` gives the
 * context, and each case lays only its differences over them. `said` narrows the result to one row
 * by its id, and `versions` to the two version rows, so that a case compares just detail, state
 * and action or button. The last test asks `setupVisibility` instead, which decides from the row
 * alone.
 */
import { expect, test } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";
import type { ComputerUpdateState } from "../list/update-state.ts";
import { buildComputerSetupRows, type SetupContext, setupVisibility } from "./setup-rows.ts";

const nothingKnown: SetupContext = {
  installing: false,
  isLocalDevice: false,
  setupError: null,
  pendingUpdateAction: null,
  updateStateOverride: null,
  fileTrackingStatus: null,
  fileTrackingLoading: false,
  liveSetup: null,
  liveSetupWaiting: false,
};

/**
 * Has neither `dependencies_installed` nor `display_available`, so its Linux desktop counts as not
 * set up until a case adds them. `canEdit: false` keeps "change-workspace" from covering the
 * choice between opening the folder and offering nothing.
 */
const cloud: ComputerRow = {
  id: "c1",
  label: "Cloud",
  type: "vorn-sandbox",
  platform: "linux",
  current_app_version: "1.0",
  current_daemon_version: "7.1",
  config: JSON.stringify({ workspacePath: { show: true, canEdit: false } }),
};
/**
 * Its config names no device methods, so unlike `cloud` it gets no version rows.
 */
const device: ComputerRow = { ...cloud, type: "device" };

/** What a row says: detail, state and what it offers. */
function said(row: ComputerRow, context: Partial<SetupContext>, id: string) {
  const rows = buildComputerSetupRows(row, { ...nothingKnown, ...context });
  const found = rows.find((one) => one.id === id);
  // Undefined when there is no such row, which fails the comparison with an expected array instead
  // of throwing here.
  return found && [found.detail, found.state, found.action];
}

/**
 * Contradicts the `cloud` row, which tells of no installation, so "Ready" can come only from here.
 * It counts only together with `isLocalDevice`.
 */
const liveSetup = {
  dependenciesInstalled: true,
  displayAvailable: true,
  dependenciesInstallStartedAt: null,
  autoLogin: null,
  osUsername: "ada",
};

// These cases pin down the order of the checks in `desktopRow`. A `setupError` comes before "No
// display", and with `dependencies_installed: 1` it loses its "install-deps". Waiting for this
// device comes even before `display_available: 1`, which alone would give "Ready".
test.each<[string, SqlRow, Partial<SetupContext>, unknown[]]>([
  ["with nothing installed", {}, {}, ["Needs setup", "warning", "install-deps"]],
  ["while it installs", {}, { installing: true }, ["Installing…", "loading", null]],
  ["without a display", { dependencies_installed: 1 }, {}, ["No display", "warning", null]],
  ["after a failure", {}, { setupError: "No room" }, ["No room", "error", "install-deps"]],
  [
    "after a failure, with all installed",
    { dependencies_installed: 1 },
    { setupError: "No room" },
    ["No room", "error", null],
  ],
  [
    "before this device has told",
    { display_available: 1 },
    { isLocalDevice: true, liveSetupWaiting: true },
    ["Checking…", "loading", null],
  ],
  [
    "when this device knows better than its row",
    {},
    { isLocalDevice: true, liveSetup },
    ["Ready", "active", null],
  ],
])("tells how a Linux desktop is %s", (_case, columns, context, expected) => {
  expect(said({ ...cloud, ...columns }, context, "desktop-setup")).toEqual(expected);
});

// A missing path means loading on this device but a warning elsewhere, and a known path can be
// opened only here.
test.each<[string, Partial<SetupContext>, string | null, unknown[]]>([
  ["elsewhere", {}, "/home/ada", ["/home/ada", "default", null]],
  ["here", { isLocalDevice: true }, "/home/ada", ["/home/ada", "default", "open-workspace"]],
  ["here, before it is known", { isLocalDevice: true }, null, ["Syncing…", "loading", null]],
  ["elsewhere, unknown", {}, null, ["Unknown", "warning", null]],
])("shows the folder of a computer %s", (_case, context, workspace_path, expected) => {
  expect(said({ ...device, workspace_path }, context, "workspace-path")).toEqual(expected);
});

test.each([
  ["configured", ["revoke-auto-login"]],
  ["needs_password", ["provide-password"]],
  ["not_applicable", []],
  [null, []],
])("below the user stands what the login %s asks for", (auto_login, expected) => {
  const rows = buildComputerSetupRows({ ...device, auto_login, os_username: "ada" }, nothingKnown);
  const user = rows.find(({ id }) => id === "system-user");
  // `userRow` leaves `children` out when there is no login to show, hence the empty list in its
  // place.
  expect((user?.children ?? []).map(({ action }) => action)).toEqual(expected);
});

/** Detail, state and button of both versions. */
function versions(context: Partial<SetupContext>, row = cloud) {
  return buildComputerSetupRows(row, { ...nothingKnown, ...context })
    .filter(({ id }) => id.endsWith("-version"))
    .map(({ detail, state, updateOption }) => [
      detail,
      state,
      updateOption && [updateOption.label, updateOption.disabled],
    ]);
}

test("shows an update beside the program that it is for", () => {
  // The pending check marks only the daemon as checking but disables both buttons, since
  // `disabled` is shared by the two programs.
  expect(versions({ pendingUpdateAction: { action: "check", kind: "daemon" } })).toEqual([
    ["App v1.0", "active", ["Check app version", true]],
    ["Checking for updates…", "active", ["Checking for updates...", true]],
  ]);

  // With an update of the daemon found, the app row has no button at all, so its `updateOption` is
  // undefined and not merely disabled.
  const found = { kind: "daemon", phase: "available", availableVersion: "7.2" };
  expect(versions({ updateStateOverride: found as ComputerUpdateState })).toEqual([
    ["App v1.0", "active", undefined],
    ["Daemon v7.1 · v7.2 available", "warning", ["Download", false]],
  ]);

  expect(versions({}, device), "a device whose program updates nothing").toEqual([]);
});

// The same `needsLocalApproval` leads to an explanation without a button elsewhere, and to the
// usual button on this device. While the status is still loading, enabling is offered already.
test.each<[string, Partial<SetupContext>, unknown[]]>([
  ["nothing", {}, ["Off", "default", "enable-file-tracking"]],
  ["nothing yet", { fileTrackingLoading: true }, ["…", "loading", "enable-file-tracking"]],
  [
    "that it is on",
    { fileTrackingStatus: { state: "enabled", needsLocalApproval: false } },
    ["On", "active", "disable-file-tracking"],
  ],
  [
    "that it can't",
    { fileTrackingStatus: { state: "unavailable", needsLocalApproval: false } },
    ["Not supported", "default", null],
  ],
  [
    "that somebody must allow it there",
    { fileTrackingStatus: { state: "disabled", needsLocalApproval: true } },
    ["Turn on file tracking in Tovane on Cloud", "default", null],
  ],
  [
    "that its own user must allow it",
    {
      isLocalDevice: true,
      fileTrackingStatus: { state: "disabled", needsLocalApproval: true },
    },
    ["Off", "default", "enable-file-tracking"],
  ],
])("offers file tracking as it is, when a computer says %s", (_case, context, expected) => {
  expect(said(device, context, "file-tracking")).toEqual(expected);
});

// The config is null in the first three cases so that `workspacePath.show` can't open the section
// by itself. A "kernel-computer" is turned away before its columns are looked at, although its
// config shows the folder and it has a user.
test.each<[string, SqlRow, boolean]>([
  ["needs a desktop", { config: null }, true],
  ["needs nothing", { config: null, platform: "darwin" }, false],
  ["has a user", { config: null, platform: "darwin", os_username: "ada" }, true],
  ["is only a browser", { type: "kernel-computer", os_username: "ada" }, false],
])("a computer that %s has a section for its setup: %s", (_case, columns, expected) => {
  expect(setupVisibility({ ...cloud, ...columns }).showSection).toBe(expected);
});
