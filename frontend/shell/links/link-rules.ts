import type { FrameNavigation } from "#platform/desktop/contract.ts";
import { isTovaneOpenUrl } from "#shared/url/deep-link.ts";
import { decideGuestNavigation } from "#shared/url/guest-navigation.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import { toPageUrl } from "#shared/url/scheme-url.ts";

export type LinkKind = "in-app" | "web" | "mail" | "dropped";

/** Nothing else leads anywhere but web and mail addresses and links of this environment's own scheme. */
export function classifyLink(url: string, protocolScheme: string): LinkKind {
  const protocol = parseUrl(url)?.protocol;
  if (protocol === `${protocolScheme}:`) return "in-app";
  if (protocol === "mailto:") return "mail";
  if (protocol !== "http:" && protocol !== "https:") return "dropped";
  return isTovaneOpenUrl(url) ? "in-app" : "web";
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
