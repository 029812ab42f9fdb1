import type { EffectiveTheme } from "../../../theme/theme-mode.ts";

export interface FaviconReference {
  /** The page whose sign it is. */
  url: string;
  faviconUrl?: string | null;
}

/** Null for a page that lies on no site. */
export function faviconAddress(favicon: FaviconReference, mode: EffectiveTheme): string | null {
  const address = favicon.faviconUrl || faviconGuessUrl(favicon.url);
  if (!address || !URL.canParse(address)) return address;
  const url = new URL(address);
  // Its own favicon is black for everybody; the page draws over that by a script.
  if (/^(.+\.)?github(\.com|assets\.com)$/.test(url.hostname)) {
    const name = mode === "dark" ? "favicon-dark" : "favicon";
    return `https://github.githubassets.com/favicons/${name}.svg`;
  }
  if (mode === "dark" || !/-dark\.\w+$/.test(url.pathname)) return address;
  url.pathname = url.pathname.replace(/-dark(\.\w+)$/, "$1");
  return url.href;
}

/** Where most sites have theirs. */
export function faviconGuessUrl(pageUrl: string): string | null {
  const page = URL.canParse(pageUrl) ? new URL(pageUrl) : null;
  return page && /^https?:$/.test(page.protocol) ? `${page.origin}/favicon.ico` : null;
}
