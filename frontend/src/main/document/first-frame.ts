import { attempt } from "#shared/attempt.ts";
import { BOOT_CRASH_ATTRIBUTE } from "#shared/error-screen/error-screen.ts";
import type {} from "#shared/types/shell-bridge.ts";
import { sidebarRevealCheckEvent } from "../../components/resizable/boot-cover.ts";
import { bootOverlayDismissEvent } from "../boot/boot-overlay.ts";
import { startBootWatch } from "../boot/boot-watch.ts";
import { paintErrorScreens } from "../boot/paint-error-screens.ts";

// Runs at the end of the body, before any module: whatever fails from here on shows on the screen.

paintErrorScreens();
startBootWatch();

/** Longer than the fade; with transitions switched off, no event tells its end. */
const fadeLimitMs = 1200;

window.addEventListener(
  bootOverlayDismissEvent,
  () => {
    const overlay = document.getElementById("boot-overlay");
    // An error that is shown in the overlay stays until the page is loaded again.
    const remove = () => {
      if (!overlay?.hasAttribute(BOOT_CRASH_ATTRIBUTE)) overlay?.remove();
    };
    if (overlay && !overlay.hasAttribute(BOOT_CRASH_ATTRIBUTE)) {
      // Reading the layout makes the fade begin at full opacity.
      overlay.getBoundingClientRect();
      overlay.dataset.dismissed = "";
      overlay.addEventListener("transitionend", ({ target }) => {
        if (target === overlay) remove();
      });
      setTimeout(remove, fadeLimitMs);
    }
    window.dispatchEvent(new Event(sidebarRevealCheckEvent));
  },
  { once: true },
);

// The shell answers by showing the window and hiding native views that would lie above the overlay.
requestAnimationFrame(() => attempt(() => window.tovane?.browser?.notifyBootOverlayShown?.()));
