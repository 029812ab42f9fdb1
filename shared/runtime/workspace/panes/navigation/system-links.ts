import { t } from "@lingui/core/macro";
import { isTovaneOpenUrl } from "../../../../url/deep-link.ts";
import { isSafeForSystem, parseUrl } from "../../../../url/own-addresses.ts";
import { hasOwnScheme, schemeOf } from "../../../../url/own-schemes.ts";

/** The system would hand a link of our own straight back. */
export function requireLeadsSomewhere(externalUrl: string) {
  const url = parseUrl(externalUrl);
  if (!url || hasOwnScheme(url) || isTovaneOpenUrl(externalUrl)) {
    throw new Error(t`This link doesn't lead anywhere.`);
  }
}

/** Agents write "tovane:" for whichever build reads it. What the scheme of another environment names is not here. */
export function requireOwnBuild(link: string, env: string) {
  const url = parseUrl(link);
  const isOurs = url && ["tovane:", `${schemeOf(env)}:`].includes(url.protocol);
  if (url && hasOwnScheme(url) && !isOurs) throw new Error(t`This link doesn't lead anywhere.`);
}

export function requireSafeForSystem(url: string): string {
  if (!isSafeForSystem(url)) throw new Error(t`Links of this kind can't be opened.`);
  return url;
}
