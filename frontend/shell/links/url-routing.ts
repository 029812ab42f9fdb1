import type { FrameNavigation } from "#platform/desktop/contract.ts";
import { isTovaneOpenUrl } from "#shared/url/deep-link.ts";
import { decideGuestNavigation } from "#shared/url/guest-navigation.ts";
import { isSafeForSystem, isWebOrTovaneScheme, parseUrl } from "#shared/url/own-addresses.ts";
import { hasOwnScheme } from "#shared/url/own-schemes.ts";
import { toPageUrl } from "#shared/url/scheme-url.ts";

/**
 * Where an address opens: in the client, which reads what it means; as a web page in a tab; in another program of the
 * system; or nowhere.
 */
export type UrlRoute = "client" | "tab" | "system" | "nowhere";

/** For what the system hands to the program. Another program has sent that here, so it never goes back. */
export function classifyIncomingUrl(url: string, protocolScheme: string): UrlRoute {
  const route = routeShellUrl(url, protocolScheme);
  if (route !== "nowhere") return route === "system" ? "nowhere" : route;
  // The client tells that a link of its own leads nowhere.
  return parseUrl(url)?.protocol === `${protocolScheme}:` ? "client" : "nowhere";
}

/** For what something in the program asks to open. Of our schemes, only that of this environment leads anywhere. */
export function routeShellUrl(url: string, protocolScheme: string): UrlRoute {
  const parsed = parseUrl(url);
  if (!parsed) return "nowhere";
  const isForeign = hasOwnScheme(parsed) && parsed.protocol !== `${protocolScheme}:`;
  if (isTovaneOpenUrl(url)) return isForeign ? "nowhere" : "client";
  if (!isWebOrTovaneScheme(url)) return isSafeForSystem(url) ? "system" : "nowhere";
  return parsed.protocol.startsWith("tovane") ? "nowhere" : "tab";
}

/** Whether an embedded frame is about to leave its site, which the client then opens in its place. */
export function leavesEmbed({ isMainFrame, isSameDocument, url, frame }: FrameNavigation): boolean {
  if (isMainFrame) return false;
  const [to, currentUrl] = [url, frame.url].map(asSite) as [string, string];
  const request = { url: to, isSameDocument, isTopFrame: true, currentUrl };
  return decideGuestNavigation({ surface: "embed", ...request }) === "open";
}

/** To a frame, files of this device are those of a site like any other. */
function asSite(url: string): string {
  return /^tovane-(local:\/\/media|mount:\/\/[^/]+)\//.test(url) ? toPageUrl(url) : url;
}
