import { parseUrl } from "./own-addresses.ts";
import { upgradeToHttps } from "./upgrade-to-https.ts";
import { webSearchUrl } from "./web-search.ts";

/** Where the text of a browser's address field leads: to the address that it is, or else to a search for it. */
export function addressFieldUrl(text: string, apiBaseUrl: string): string | null {
  const typed = text.trim();
  if (!typed) return null;
  if (/^https?:\/\//i.test(typed)) return upgradeToHttps(typed);
  return isAddress(typed) ? upgradeToHttps(`http://${typed}`) : webSearchUrl(typed, apiBaseUrl);
}

function isAddress(typed: string): boolean {
  const url = /\s/.test(typed) ? null : parseUrl(`http://${typed}`);
  if (!url || url.username) return false;
  // A shorter number would parse too, as "1.5" does.
  const isNumeric = /^(\d+\.){3}\d+([/?#]|$)/.test(typed);
  const hasPort = /^[^/?#]+:\d+([/?#]|$)/.test(typed);
  return isNumeric || hasPort || /^localhost$|^\[|\.[a-z][a-z\d-]+\.?$/.test(url.hostname);
}
