import { t } from "@lingui/core/macro";
import { isTovaneOpenUrl } from "../../../../url/deep-link.ts";
import {
  hasOwnScheme,
  isSafeForSystem,
  parseUrl,
  schemeOf,
} from "../../../../url/own-addresses.ts";

/** The system would hand a link of our own straight back. */
export function requireLeadsSomewhere(externalUrl: string) {
  const url = parseUrl(externalUrl);
  if (!url || hasOwnScheme(url) || isTovaneOpenUrl(externalUrl)) {
    throw new Error(t`This link doesn't lead anywhere.`);
  }
}

/** Of our schemes, each build opens its own: what a link of another one names is not here. */
export function requireOwnBuild(link: string, env: string) {
  const url = parseUrl(link);
  if (url && hasOwnScheme(url) && url.protocol !== `${schemeOf(env)}:`) {
    throw new Error(t`This link doesn't lead anywhere.`);
  }
}

export function requireSafeForSystem(url: string): string {
  if (!isSafeForSystem(url)) throw new Error(t`Links of this kind can't be opened.`);
  return url;
}
