/** Tells the sidebar that what covered it is going away, so that it may slide in. */
export const sidebarRevealCheckEvent = "tovane:sidebar-launch-reveal-check";

const coverSelector = "#boot-overlay:not([data-dismissed]), .boot-gate-layer.is-blocking";

/** Whether the page is still covered while the program starts. */
export function isBootBlocking(): boolean {
  return document.querySelector(coverSelector) !== null;
}
