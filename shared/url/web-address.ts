import { attempt } from "../attempt.ts";

// The service uses these too, which knows none of the addresses that the pages are built for.

/** The address that a stranger gives for a page; undefined for one that leads elsewhere, or nowhere. */
export function webAddress(url: string | undefined): string | undefined {
  const address = attempt(() => new URL(url ?? ""));
  return address && /^https?:$/.test(address.protocol) ? address.href : undefined;
}

/** The same where the scheme may be missing. What runs on this machine seldom has a certificate. */
export function completeWebAddress(text: string): string | undefined {
  // "box:8080" has none.
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text)) return webAddress(text);
  const isLocal = /^(([\w-]+\.)*localhost|127\.0\.0\.1)(?![\w.-])/i.test(text);
  return webAddress(`${isLocal ? "http" : "https"}://${text}`);
}

/** Without a leading "www."; empty when the address has no host. */
export function linkHostname(url: string): string {
  return attempt(() => new URL(url))?.hostname.replace(/^www\./, "") ?? "";
}
