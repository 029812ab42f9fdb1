import type { ViewSuspendSource } from "../../../types/shell-bridge.ts";

/** The window's browser tab or app preview is hidden for as long as any source suspends it. */
export function suspendNativeViews(source: ViewSuspendSource, isSuspended: boolean) {
  window.tovane?.browser?.setActiveViewSuspended?.({ source, suspended: isSuspended });
  window.tovane?.app?.setActiveViewSuspended?.({ source, suspended: isSuspended });
}
