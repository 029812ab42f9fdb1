import { attempt } from "../attempt.ts";

// The service uses these too, which knows none of the addresses that the pages are built for.

/** The address that a stranger gives for a page; undefined for one that leads elsewhere, or nowhere. */
export function webAddress(url: string | undefined): string | undefined {
  const address = attempt(() => new URL(url ?? ""));
  return address && /^https?:$/.test(address.protocol) ? address.href : undefined;
}

/** Without a leading "www."; empty when the address has no host. */
export function linkHostname(url: string): string {
  return attempt(() => new URL(url))?.hostname.replace(/^www\./, "") ?? "";
}
