import { parseUrl } from "./own-addresses.ts";
import { hasOwnScheme } from "./own-schemes.ts";
import { mayEndHost } from "./typed-address.ts";
import { upgradeToHttps } from "./upgrade-to-https.ts";
import { webSearchUrl } from "./web-search.ts";

/** Where the text of a browser's address field leads: to the address that it is, or else to a search for it. */
export function addressFieldUrl(text: string, apiBaseUrl: string): string | null {
  const typed = text.trim();
  return typed ? (typedFieldAddress(typed) ?? webSearchUrl(typed, apiBaseUrl)) : null;
}

/** Null for words. The address may also lead to something in this program. */
export function typedFieldAddress(text: string): string | null {
  const given = givenFieldAddress(text);
  return given && upgradeToHttps(given);
}

/** The same before the program makes https of it, which not every site has. */
export function givenFieldAddress(text: string): string | null {
  const typed = text.trim();
  if (/^https?:\/\//i.test(typed) || isOwnLink(typed)) return typed;
  return isAddress(typed) ? `http://${typed}` : null;
}

export function isOwnLink(text: string): boolean {
  const url = parseUrl(text);
  return url !== null && hasOwnScheme(url) && text.includes("://");
}

function isAddress(typed: string): boolean {
  const url = /\s/.test(typed) ? null : parseUrl(`http://${typed}`);
  if (!url) return false;
  // A search would tell the password. A name alone is that of a mail address.
  if (url.username || url.password) return url.password !== "";
  // A shorter number would parse too, as "1.5" does.
  const isNumeric = /^(\d+\.){3}\d+([/?#]|$)/.test(typed);
  const hasPort = /^[^/?#]+:\d+([/?#]|$)/.test(typed);
  if (isNumeric || hasPort || /^localhost$|^\[/.test(url.hostname)) return true;
  const ending = /\.([a-z][a-z\d-]+)\.?$/.exec(url.hostname)?.[1];
  return ending !== undefined && mayEndHost(ending);
}
