import { t } from "@lingui/core/macro";
import { isTovaneOpenUrl } from "../../../../url/deep-link.ts";
import { hasOwnScheme, isSafeForSystem, parseUrl } from "../../../../url/own-addresses.ts";

/** The system would hand a link of our own straight back. */
export function requireLeadsSomewhere(externalUrl: string) {
  const url = parseUrl(externalUrl);
  if (!url || hasOwnScheme(url) || isTovaneOpenUrl(externalUrl)) {
    throw new Error(t`This link doesn't lead anywhere.`);
  }
}

export function requireSafeForSystem(url: string): string {
  if (!isSafeForSystem(url)) throw new Error(t`Links of this kind can't be opened.`);
  return url;
}
