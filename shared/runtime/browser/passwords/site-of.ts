import { getDomain } from "tldts";

/** Of a page, or of the address that a login is for. */
export interface Site {
  host: string;
  /** What belongs to one owner. */
  domain: string;
  port: string;
  /** Nobody on the way reads what is sent there. */
  isSafe: boolean;
  isEncrypted: boolean;
}

/** Null for what is no web address. One without a scheme means the encrypted site. */
export function siteOf(address: string): Site | null {
  const text = address.trim();
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`);
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  const host = url.hostname;
  const isEncrypted = url.protocol === "https:";
  const isOfThisMachine = /(^|\.)localhost$|^127(\.\d+){3}$|^\[::1\]$/.test(host);
  const domain = getDomain(host, { allowPrivateDomains: true }) ?? host;
  return { host, domain, port: url.port, isSafe: isEncrypted || isOfThisMachine, isEncrypted };
}

export function isSameHost(one: string | null, other: string): boolean {
  return one?.replace(/^www\./, "") === other.replace(/^www\./, "");
}

/** Whether a login that was kept for `kept` may be given to `page`. */
export function belongsTo(kept: Site, page: Site): boolean {
  const isSame = kept.domain === page.domain && kept.port === page.port;
  return isSame && (page.isSafe || !kept.isEncrypted);
}
