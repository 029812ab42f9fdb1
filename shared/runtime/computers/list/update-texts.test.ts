/*
 * Checks the path from the JSON in a computer's row to the words shown for an update. Stored
 * objects are written as JSON and parsed again, so the button, the progress text and the toast are
 * tested on what the parser really hands out.
 */
import { expect, test } from "vitest";
import { type ComputerUpdateState, parseComputerUpdateState } from "./update-state.ts";
import { updateActionLabel, updateProgressText, updateResultToast } from "./update-texts.ts";

/**
 * The cast hides a null, so a stored object given here must have a valid phase.
 */
const stateOf = (stored: object) =>
  parseComputerUpdateState(JSON.stringify(stored)) as ComputerUpdateState;

// Broken JSON must end as null instead of throwing, and so must a phase that isn't in the list.
test.each([undefined, "", "{", "null", "[]", "{}", '{"phase":"done"}'])(
  "%j in a computer's row is no state of an update",
  (stored) => {
    expect(parseComputerUpdateState(stored)).toBeNull();
  },
);

test("what is of another type than it should be counts as absent", () => {
  // Only a boolean true counts as applying and only a number as progress; an unknown kind falls
  // back to "tovane".
  const stored = { phase: "idle", kind: "other", applying: "true", progressPercent: "50" };
  expect(stateOf(stored)).toMatchObject({ kind: "tovane", applying: false, progressPercent: null });
});

// 33.5 rounds to 34%. Zero keeps its percentage, since only missing progress leaves it out.
test.each([
  [
    { phase: "downloading", progressPercent: 33.5 },
    "Downloading... 34%",
    "Downloading update… 34%",
  ],
  [{ phase: "downloading", progressPercent: 0 }, "Downloading... 0%", "Downloading update… 0%"],
  [{ phase: "downloading" }, "Downloading...", "Downloading update…"],
  [{ phase: "downloaded" }, "Restart", "Update downloaded · Waiting to restart"],
  [{ phase: "downloaded", applying: true }, "Restarting...", "Restarting to install update…"],
  [{ phase: "available" }, "Download", null],
  [{ phase: "error" }, "Check for updates", "Update check failed"],
])("%j has the button %j and says %j", (stored, label, progress) => {
  const { phase, applying, progressPercent } = stateOf(stored);
  expect([
    updateActionLabel({ phase, isApplying: applying, progressPercent }),
    updateProgressText(phase, applying, progressPercent),
  ]).toEqual([label, progress]);
});

// Without a state the phase counts as idle, hence "already up to date". Applying is looked at
// before the phase, so even an idle state tells of a restart, with "?" for the missing version.
test.each([
  ["check", null, "success", "Office is already up to date"],
  ["check", { phase: "error" }, "error", "Update failed: unknown error"],
  ["apply", { phase: "idle", applying: true }, "success", "Office is restarting to apply v?"],
  [
    "download",
    { phase: "downloading", availableVersion: "2.0" },
    "success",
    "Office is downloading v2.0",
  ],
  ["apply", { phase: "downloaded" }, "info", "Office will restart when active work finishes"],
  ["download", { phase: "downloaded" }, "success", "Update downloaded — restart when ready"],
  ["check", { phase: "available" }, "success", "Update available"],
  ["check", { phase: "checking" }, "info", "Checking Office for updates…"],
] as const)("after %j the state %j is told as %s: %s", (step, stored, kind, message) => {
  const state = stored && stateOf(stored);
  expect(updateResultToast(step, "Office", state)).toEqual({ kind, message });
});
