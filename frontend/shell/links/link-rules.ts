import type { FrameNavigation } from "#platform/desktop/contract.ts";
import { isTovaneOpenUrl } from "#shared/url/deep-link.ts";
import { decideGuestNavigation } from "#shared/url/guest-navigation.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";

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
  const request = { url, isSameDocument, isTopFrame: true, currentUrl: frame.url };
  return decideGuestNavigation({ surface: "embed", ...request }) === "open";
}
