import { z } from "zod";
import { noBrowserRuns } from "#shared/types/failure-codes.ts";
import { type Methods, method } from "./calls.ts";

const none = z.object({});

/** The desktop itself, and what is kept about the computer. Much of it only answers so far. */
export function systemMethods(): Methods {
  const ignore = method(none, () => ({ success: true }));
  // Other systems ask their user first, and nothing here does that.
  const isGranted = process.platform === "linux";
  const permissions = method(none, () => {
    return { accessibility: isGranted, screenRecording: isGranted };
  });
  return {
    "desktop.checkPermissions": permissions,
    "desktop.requestPermissions": permissions,
    "desktop.openAccessibilitySettings": ignore,
    "desktop.openScreenRecordingSettings": ignore,
    "desktop.openFullDiskAccessSettings": ignore,
    "desktop.closeSession": method(z.object({ sessionId: z.string() }), ({ sessionId }) => {
      return { error: `There is no desktop session "${sessionId}".` };
    }),
    // Nothing keeps what commands change, so nobody shall be offered it.
    "checkpoints.status": method(none, () => ({ state: "unavailable", needsLocalApproval: false })),
    "computer.reconcileState": ignore,
    "browser.*": () => {
      throw new Error(noBrowserRuns);
    },
  };
}
