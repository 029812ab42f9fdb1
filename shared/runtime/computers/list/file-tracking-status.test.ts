/*
 * Runs raw answers of a computer through the parser and checks what the settings would show for
 * them: the label, whether tracking can be turned on, and the reason.
 */
import { expect, test } from "vitest";
import {
  canEnableFileTracking,
  fileTrackingReason,
  fileTrackingStatusLabel,
  parseFileTrackingStatus,
} from "./file-tracking-status.ts";

// The reason prefers the computer's own words: "No room." wins over the text for install-failed,
// while empty details are dropped and leave that text. "constructor" is no own key of the failure
// texts, so it is parsed away.
test.each([
  [{ state: "enabled", failure: "install-failed" }, "On", false, null],
  [{ state: "unavailable" }, "Not supported", false, null],
  [{ state: "disabled" }, "Off", true, null],
  [
    { state: "restart-required" },
    "Off",
    true,
    "Restart this computer to finish turning on file tracking.",
  ],
  [
    { state: "failed", failure: "install-failed", details: "" },
    "Off",
    true,
    "Installing file tracking didn't finish.",
  ],
  [{ state: "failed", failure: "install-failed", details: "No room." }, "Off", true, "No room."],
  [{ state: "failed", failure: "constructor" }, "Off", true, null],
])("%j is shown as %j", (answer, label, canEnable, reason) => {
  // The parser refuses an answer without a boolean here, so each case gets one.
  const status = parseFileTrackingStatus({ ...answer, needsLocalApproval: false });
  expect(status).not.toBeNull();
  // Loading is passed as true to show that a known status outweighs it.
  expect([
    fileTrackingStatusLabel(status, true),
    canEnableFileTracking(status),
    fileTrackingReason(status),
  ]).toEqual([label, canEnable, reason]);
});

test.each([null, [], { state: "enabled" }, { state: "enabled", needsLocalApproval: "false" }])(
  "%j is no answer, and shows as off once nothing is awaited",
  (answer) => {
    const status = parseFileTrackingStatus(answer);
    expect(status).toBeNull();
    expect([true, false].map((loading) => fileTrackingStatusLabel(status, loading))).toEqual([
      "…",
      "Off",
    ]);
  },
);
