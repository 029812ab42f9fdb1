import type {} from "#shared/types/shell-bridge.ts";

/** Asks the document for its boot overlay to go. */
export const BOOT_OVERLAY_DISMISS_EVENT = "boot-overlay-dismiss";

/** Uncovers the page: the native views that lay hidden behind the overlay may show again. */
export function dismissBootOverlay() {
  window.tovane?.browser?.setActiveViewSuspended?.("boot-overlay", false);
  window.tovane?.app?.setActiveViewSuspended?.("boot-overlay", false);
  requestBootOverlayDismiss();
}

export function requestBootOverlayDismiss() {
  window.dispatchEvent(new Event(BOOT_OVERLAY_DISMISS_EVENT));
}
