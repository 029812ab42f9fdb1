import { parseUrl } from "./own-addresses.ts";

interface DisplayOptions {
  includePath?: boolean;
  includeSearch?: boolean;
}

/** An address as a field shows it that nobody types in: without what all addresses begin with. */
export function displayUrl(
  text: string,
  { includePath = true, includeSearch = true }: DisplayOptions = {},
): string {
  if (!/^https?:\/\//i.test(text)) return text;
  const url = parseUrl(text);
  if (!url) return text.replace(/^https?:\/\/(www\.)?/i, "");
  const host = url.host.replace(/^www\./, "");
  if (!includePath) return host;
  const path = url.pathname === "/" ? "" : url.pathname;
  return host + path + (includeSearch ? url.search : "") + url.hash;
}
