import { parseLinkTarget } from "./deep-link.ts";
import { parseUrl } from "./own-addresses.ts";
import { webAddress } from "./web-address.ts";

/** Browsers skip blanks and control signs in a scheme, so this does too. */
export function canRunAsScript(url: string): boolean {
  return /^(javascript|vbscript|data):/i.test(url.replace(/[\s\p{Cc}]/gu, ""));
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

/** What the screen of a live session may come from. */
export function isStreamAddress(url: string): boolean {
  return /^wss?:$/.test(parseUrl(url)?.protocol ?? "");
}
