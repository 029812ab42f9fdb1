import { parseLinkTarget } from "./deep-link.ts";
import { parseUrl } from "./own-addresses.ts";

/** Browsers skip blanks and control signs in a scheme, so this does too. */
export function canRunAsScript(url: string): boolean {
  return /^(javascript|vbscript|data):/i.test(url.replace(/[\s\p{Cc}]/gu, ""));
}

/** A frame that may run scripts as its own origin would, with ours, hold all rights of the page. */
export function canShowInFrame(url: string, pageOrigin: string): boolean {
  const address = parseUrl(url);
  return address !== null && /^https?:$/.test(address.protocol) && address.origin !== pageOrigin;
}

export function isMessageDeepLink(url: string): boolean {
  const target = parseLinkTarget(url);
  return target.type === "deep-link" && target.route.type === "message";
}

/** Without a leading "www."; empty when the address has no host. */
export function linkHostname(url: string): string {
  return parseUrl(url)?.hostname.replace(/^www\./, "") ?? "";
}
