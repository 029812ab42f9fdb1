import { BOOT_CRASH_ATTRIBUTE } from "#shared/error-screen/error-screen.ts";
import { requestBootOverlayDismiss } from "./boot-overlay.ts";
import { requestErrorScreen } from "./error-screen-request.ts";

// Part of the document's own script: this must work whatever else fails, and import little.

export interface BootFailure {
  message?: string;
  stack?: string;
  ignorable?: boolean;
  preferReload?: boolean;
}

export type BootFailureDecision = "ignore" | "reload" | "dismiss" | "show";

/** In session storage: a tab reloads itself once, until it has booted. */
export const BOOT_RELOAD_KEY = "tovane-boot-overlay-reload";

export function bootFailurePolicy(facts: {
  ignorable: boolean;
  overlayUp: boolean;
  rootHasContent: boolean;
  alreadyReloaded: boolean;
  preferReload: boolean;
}): BootFailureDecision {
  if (facts.ignorable) return "ignore";
  // The page runs; what fails now is no matter of its start.
  if (!facts.overlayUp && facts.rootHasContent) return "ignore";
  if (facts.preferReload && !facts.alreadyReloaded) return "reload";
  return facts.rootHasContent ? "dismiss" : "show";
}

export function handleBootFailure({
  message = "Boot failed. See the console.",
  stack,
  ignorable = false,
  preferReload = true,
}: BootFailure = {}): BootFailureDecision {
  const decision = bootFailurePolicy({
    ignorable,
    preferReload,
    overlayUp: bootOverlayUp(),
    rootHasContent: rootHasContent(),
    alreadyReloaded: bootReloadAttempted(),
  });
  if (decision === "reload") reloadBootOnce();
  if (decision === "dismiss") requestBootOverlayDismiss();
  if (decision === "show") paintBootCrash({ message, stack });
  return decision;
}

export function bootOverlayUp(): boolean {
  return document.querySelector("#boot-overlay:not([data-dismissed])") !== null;
}

export function rootHasContent(): boolean {
  return document.querySelector("#root > *") !== null;
}

/** Storage that cannot be read counts as a reload, so that there is no loop of them. */
export function bootReloadAttempted(): boolean {
  try {
    return Boolean(sessionStorage.getItem(BOOT_RELOAD_KEY));
  } catch {
    return true;
  }
}

export function reloadBootOnce() {
  try {
    sessionStorage.setItem(BOOT_RELOAD_KEY, "1");
  } catch {
    return;
  }
  location.reload();
}

function paintBootCrash(failure: Pick<BootFailure, "message" | "stack">) {
  let overlay = document.getElementById("boot-overlay");
  if (!overlay) {
    overlay = document.createElement("div");
    overlay.id = "boot-overlay";
    document.body.append(overlay);
  }
  overlay.removeAttribute("data-dismissed");
  overlay.removeAttribute("aria-hidden");
  overlay.setAttribute(BOOT_CRASH_ATTRIBUTE, "");
  requestErrorScreen({ host: overlay, report: failure });
}
