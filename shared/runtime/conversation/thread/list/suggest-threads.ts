import { foldLetters, keepFolded } from "../../../../fold-letters.ts";
import type { ThreadListItem } from "./thread-list-item.ts";

export interface ThreadSuggestion {
  id: string;
  title: string;
  score: number;
}

/** The root threads whose title holds the query: the best match first, then the most recent. */
export function suggestThreads(
  threads: readonly ThreadListItem[],
  query: string,
  limit: number,
): ThreadSuggestion[] {
  const wanted = foldLetters(query.trim());
  if (!wanted || limit <= 0) return [];
  const recency = (item: ThreadListItem) =>
    item.lastMessageAt ?? (item.updatedAt || item.createdAt);
  return threads
    .filter((item) => !item.rootThreadId)
    .sort((a, b) => recency(b) - recency(a))
    .map((item) => {
      return { id: item.id, title: titleOf(item), score: matchScore(foldedTitleOf(item), wanted) };
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit);
}

const titleOf = ({ title }: ThreadListItem) => title?.trim() ?? "";
const foldedTitleOf = keepFolded(titleOf);

function matchScore(title: string, wanted: string): number {
  const index = title.indexOf(wanted);
  if (index < 0) return 0;
  if (index === 0) return 1;
  return /\w/.test(title.charAt(index - 1)) ? 0.6 : 0.85;
}
