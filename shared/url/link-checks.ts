import { parseLinkTarget } from "./deep-link.ts";
import { parseUrl } from "./own-addresses.ts";

/** Browsers skip blanks and control signs in a scheme, so this does too. */
export function canRunAsScript(url: string): boolean {
  return /^(javascript|vbscript|data):/i.test(url.replace(/[\s\p{Cc}]/gu, ""));
}

/** The address that a stranger gives for a page; undefined for one that leads elsewhere, or nowhere. */
export function webAddress(url: string | undefined): string | undefined {
  const address = parseUrl(url ?? "");
  return address && /^https?:$/.test(address.protocol) ? address.href : undefined;
}

/**
 * What a frame may show. One that runs scripts as its own origin would, with ours, hold all rights of
 * the page. The address comes back as it was parsed: a frame would read "http:a.html" as a path of ours.
 */
export function frameAddress(url: string | undefined): string | undefined {
  const address = webAddress(url);
  const isForeign = address && new URL(address).origin !== globalThis.location?.origin;
  return isForeign ? address : undefined;
}

export function isMessageDeepLink(url: string): boolean {
  const target = parseLinkTarget(url);
  return target.type === "deep-link" && target.route.type === "message";
}

/** Without a leading "www."; empty when the address has no host. */
export function linkHostname(url: string): string {
  return parseUrl(url)?.hostname.replace(/^www\./, "") ?? "";
}

/** What the screen of a live session may come from. */
export function isStreamAddress(url: string): boolean {
  return /^wss?:$/.test(parseUrl(url)?.protocol ?? "");
}
