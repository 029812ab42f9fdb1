import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { noBrowserRuns } from "#shared/types/computer-line.ts";
import { type Methods, method } from "./calls.ts";

const none = z.object({});

/** The desktop itself, and what is kept about the computer. Much of it only answers so far. */
export function systemMethods(stateFolder: string): Methods {
  const ignore = method(none, () => ({ success: true }));
  // Other systems ask their user first, and nothing here does that.
  const isGranted = process.platform === "linux";
  const permissions = method(none, () => {
    return { accessibility: isGranted, screenRecording: isGranted };
  });
  const trackingFlag = join(stateFolder, "file-tracking");
  const fileTracking = (change = () => {}) =>
    method(none, () => {
      change();
      const state = existsSync(trackingFlag) ? "enabled" : "disabled";
      return { state, needsLocalApproval: false };
    });
  const enable = () => {
    mkdirSync(stateFolder, { recursive: true, mode: 0o700 });
    writeFileSync(trackingFlag, "");
  };

  return {
    "desktop.checkPermissions": permissions,
    "desktop.requestPermissions": permissions,
    "desktop.openAccessibilitySettings": ignore,
    "desktop.openScreenRecordingSettings": ignore,
    "desktop.openFullDiskAccessSettings": ignore,
    "desktop.closeSession": method(z.object({ sessionId: z.string() }), ({ sessionId }) => {
      return { error: `There is no desktop session "${sessionId}".` };
    }),
    "checkpoints.status": fileTracking(),
    "checkpoints.enable": fileTracking(enable),
    "checkpoints.disable": fileTracking(() => rmSync(trackingFlag, { force: true })),
    "computer.reconcileState": ignore,
    "browser.*": () => {
      throw new Error(noBrowserRuns);
    },
  };
}
