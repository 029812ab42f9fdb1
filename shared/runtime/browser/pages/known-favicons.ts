import { computed } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";

interface KnownPage {
  url: string | null;
  favicon: string | null;
}

type Favicons = ReadonlyMap<string, string>;

/** What pages have named as their signs, by their address and by their site. */
export class KnownFavicons {
  constructor(private readonly runtime: AppRuntime) {}

  /** The page's own; else that of another page of its site. */
  find(url: string): string | null {
    const sources = [this.open, this.visited, this.bookmarked];
    const firstOf = (key: string | undefined) =>
      sources.map((source) => source.get(key ?? "")).find(Boolean);
    return firstOf(url) ?? firstOf(URL.parse(url)?.origin) ?? null;
  }

  /** An incognito page leaves no copy of its own. */
  @computed private get open(): Favicons {
    const pages = [...this.runtime.browser.viewTabs.values()];
    return faviconsOf(pages.filter(({ incognito }) => !incognito));
  }

  @computed private get visited(): Favicons {
    const rows = this.runtime.browserHistory.recentRows;
    return faviconsOf(rows.map(({ url, favicon_url: favicon }) => ({ url, favicon })));
  }

  @computed private get bookmarked(): Favicons {
    const { flatItems } = this.runtime.bookmarks;
    return faviconsOf(flatItems.map(({ url, favicon_url: favicon }) => ({ url, favicon })));
  }
}

function faviconsOf(pages: readonly KnownPage[]): Favicons {
  const favicons = new Map<string, string>();
  for (const { url, favicon } of pages) {
    if (!url || !favicon) continue;
    for (const key of [url, URL.parse(url)?.origin]) {
      if (key && !favicons.has(key)) favicons.set(key, favicon);
    }
  }
  return favicons;
}
