import type { ViewSuspendSource } from "../../../types/shell-bridge.ts";

/** The window's browser tab or app preview is hidden for as long as any source suspends it. */
export function suspendNativeViews(
  source: ViewSuspendSource,
  isSuspended: boolean,
  { muteAudio = true } = {},
) {
  const request = { source, suspended: isSuspended, muteAudio };
  window.tovane?.browser?.setActiveViewSuspended?.(request);
  window.tovane?.app?.setActiveViewSuspended?.(request);
}
