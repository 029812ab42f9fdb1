import { suspendNativeViews } from "#shared/runtime/workspace/frame/native-views.ts";

/** Asks the document for its boot overlay to go. */
export const bootOverlayDismissEvent = "boot-overlay-dismiss";

/** Uncovers the page: the native views that lay hidden behind the overlay may show again. */
export function dismissBootOverlay() {
  suspendNativeViews("boot-overlay", false);
  requestBootOverlayDismiss();
}

export function requestBootOverlayDismiss() {
  window.dispatchEvent(new Event(bootOverlayDismissEvent));
}
