import { z } from "zod";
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
  let isTracking = false;
  const fileTracking = (change?: boolean) =>
    method(none, () => {
      isTracking = change ?? isTracking;
      return { state: isTracking ? "enabled" : "disabled", needsLocalApproval: false };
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
    "checkpoints.status": fileTracking(),
    "checkpoints.enable": fileTracking(true),
    "checkpoints.disable": fileTracking(false),
    "computer.setNotifyUsers": ignore,
    "computer.reconcileState": ignore,
    "daemon.canRestartNow": method(none, () => ({ ok: true })),
  };
}
