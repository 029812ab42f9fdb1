import { attempt } from "#shared/attempt.ts";
import { installBootErrorHooks } from "./boot-error-hooks.ts";
import {
  BOOT_RELOAD_KEY,
  bootOverlayUp,
  bootReloadAttempted,
  reloadBootOnce,
  rootHasContent,
} from "./boot-failure.ts";
import { bootOverlayDismissEvent } from "./boot-overlay.ts";

/** A development server can leave a page waiting for a module that never comes. */
export const DEV_BOOT_WATCHDOG_MS = 20_000;

/** Watches over the start of the page, from before anything else of it runs. */
export function startBootWatch(href = location.href) {
  // The page has booted: a failure of its next start may reload it again.
  window.addEventListener(bootOverlayDismissEvent, () =>
    attempt(() => sessionStorage.removeItem(BOOT_RELOAD_KEY)),
  );
  installBootErrorHooks();
  if (isDevServerUrl(href)) setTimeout(reloadEmptyDevPage, DEV_BOOT_WATCHDOG_MS);
}

function reloadEmptyDevPage() {
  const hasContent = rootHasContent();
  const isDue = devBootReloadDue({
    dismissed: !bootOverlayUp(),
    alreadyReloaded: bootReloadAttempted(),
    rootHasContent: hasContent,
    runtimeReady: hasContent,
  });
  if (isDue) reloadBootOnce();
}

/** Gives the runtime of a development page its time to start; answers what ends the watch. */
export function watchDevRuntimeStart(): (() => void) | undefined {
  if (!isDevServerUrl(location.href)) return;
  const timer = setTimeout(() => bootReloadAttempted() || reloadBootOnce(), DEV_BOOT_WATCHDOG_MS);
  return () => clearTimeout(timer);
}

export function isDevServerUrl(href: string): boolean {
  if (!URL.canParse(href)) return false;
  const { protocol, hostname } = new URL(href);
  return protocol === "http:" && hostname === "localhost";
}

/** Whether a development page that has had its time should try again. */
export function devBootReloadDue(facts: {
  dismissed: boolean;
  alreadyReloaded: boolean;
  rootHasContent: boolean;
  runtimeReady: boolean;
}): boolean {
  if (facts.alreadyReloaded) return false;
  return !facts.rootHasContent || (!facts.dismissed && !facts.runtimeReady);
}
