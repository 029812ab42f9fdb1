import type { BookmarkRow } from "./bookmark-tree.ts";

export interface BookmarkSuggestion {
  id: string;
  url: string;
  title: string | null;
  faviconUrl: string | null;
  score: number;
}

/** The best come first; among equals the newest. */
export function suggestBookmarks(
  items: readonly BookmarkRow[],
  query: string,
  limit: number,
): BookmarkSuggestion[] {
  const words = query.trim().toLowerCase();
  return items
    .flatMap(({ id, url, title, favicon_url: faviconUrl, date_added }) => {
      const match = url ? matchScore([title, url], words) : 0;
      if (!url || match === 0) return [];
      return [{ id, url, title, faviconUrl, score: match + Math.min(20, date_added / 1e12) }];
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, limit);
}

function matchScore(texts: readonly (string | null)[], words: string): number {
  if (!words) return 1;
  const found = texts.map((text) => text?.toLowerCase().indexOf(words) ?? -1);
  if (found.includes(0)) return 100;
  return found.some((at) => at > 0) ? 50 : 0;
}
