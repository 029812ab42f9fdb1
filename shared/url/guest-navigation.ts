import { isTovaneOpenUrl } from "./deep-link.ts";
import { isWebUrl, parseUrl } from "./own-addresses.ts";

/** What a frame with a page of others may do, with `sandbox`. */
export const GUEST_IFRAME_SANDBOX =
  "allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox";

export type GuestSurface = "app-view" | "embed";
export type GuestNavKind = "document" | "window-open";
export type GuestNavDecision = "allow" | "open";

export interface GuestNavRequest {
  url?: string;
  /** "app-view" when absent. */
  surface?: GuestSurface;
  /** "document" when absent. */
  kind?: GuestNavKind;
  isSameDocument?: boolean;
  isTopFrame?: boolean;
  /** The document that the frame shows now. */
  currentUrl?: string;
}

/** Whether an app's view or an embedded frame may go to an address itself, or the client opens it. */
export function decideGuestNavigation(request: GuestNavRequest): GuestNavDecision {
  const { url = "", currentUrl = "", isTopFrame } = request;
  const isEmbed = request.surface === "embed";
  if (request.isSameDocument || isBlank(url)) return "allow";
  if (request.kind === "window-open") return "open";
  if (!isEmbed && !isTopFrame) return "allow";
  if (isTovaneOpenUrl(url) || !isWebUrl(url)) return "open";
  if (!isEmbed || !isTopFrame || isBlank(currentUrl)) return "allow";
  return haveSameOrigin(currentUrl, url) ? "allow" : "open";
}

function isBlank(url: unknown): boolean {
  return typeof url !== "string" || /^(about:(blank|srcdoc))?$/i.test(url.trim());
}

function haveSameOrigin(first: string, second: string): boolean {
  const [one, other] = [first, second].map(parseUrl);
  if (!one || !other || one.protocol === "about:" || other.protocol === "about:") return false;
  return one.origin === other.origin;
}
