/*
 * Ranks bookmarks by where the typed words stand in their title or address, and by age among equal
 * matches.
 */
import { foldLetters, keepFolded } from "../../../fold-letters.ts";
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
  const words = foldLetters(query.trim());
  return items
    .flatMap((item) => {
      const { id, url, title, favicon_url: faviconUrl, date_added } = item;
      const match = url ? matchScore([titleOf(item), addressOf(item)], words) : 0;
      if (!url || match === 0) return [];
      // Milliseconds such as 1.7e12 add 1.7, and never more than 20, so age cannot lift a match of
      // 50 to one of 100.
      return [{ id, url, title, faviconUrl, score: match + Math.min(20, date_added / 1e12) }];
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, limit);
}

const titleOf = keepFolded(({ title }: BookmarkRow) => title ?? "");
const addressOf = keepFolded(({ url }: BookmarkRow) => url ?? "");

function matchScore(texts: readonly string[], words: string): number {
  if (!words) return 1;
  // The words are sought as one piece: "list reading" does not find Reading list.
  const found = texts.map((text) => text.indexOf(words));
  if (found.includes(0)) return 100;
  return found.some((at) => at > 0) ? 50 : 0;
}
