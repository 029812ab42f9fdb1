import { foldLetters } from "../../../../fold-letters.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { OmniboxSuggestion } from "../suggestion.ts";

/** Letters of which a site's name or a chat's title is completed. */
const minCompletedLength = 2;

/** Each source counts in its own way; its best row gets 1. */
export function scoredAgainstBest<Row extends { score: number }>(
  rows: readonly Row[],
  suggestionOf: (row: Row) => OmniboxSuggestion,
): SuggestionCandidate[] {
  const best = Math.max(...rows.map(({ score }) => score)) || 1;
  return rows.map((row) => ({
    score: Math.min(1, Math.max(0, row.score / best)),
    suggestion: suggestionOf(row),
  }));
}

/** The best row whose name begins with the text, which Enter then takes; -1 without any. */
export function completedRow<Row extends { score: number }>(
  rows: readonly Row[],
  text: string,
  nameOf: (row: Row) => string,
): number {
  const wanted = foldLetters(text);
  if (wanted.length < minCompletedLength) return -1;
  const scores = rows.map((row) => (nameOf(row).startsWith(wanted) ? row.score : -1));
  const best = Math.max(...scores);
  return best < 0 ? -1 : scores.indexOf(best);
}

/** For rows that come in the order of their worth. */
export function fallingScore(place: number): number {
  return Math.max(0.1, 0.9 - 0.1 * place);
}
