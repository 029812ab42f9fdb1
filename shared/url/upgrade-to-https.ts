import { parseUrl } from "./own-addresses.ts";

const localName = /(^|\.)localhost$|^0\.0\.0\.0$|^\[::1\]$/;
const privateAddress = /^((127|10)\.\d+|172\.(1[6-9]|2\d|3[01])|192\.168)\.\d+\.\d+$/;

/** Machines nearby seldom have a certificate, so their addresses stay as they are. */
export function upgradeToHttps(text: string): string {
  const url = text.trim();
  const host = parseUrl(url)?.hostname ?? "";
  if (localName.test(host) || privateAddress.test(host)) return url;
  return url.replace(/^http:\/\//i, "https://");
}
