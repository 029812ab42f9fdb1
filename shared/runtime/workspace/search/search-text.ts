import { foldLetters } from "../../../fold-letters.ts";
import { escapeLike } from "../../../sync/queries/sql.ts";

/** Folded, with one blank for whatever parts the words of a name or a path. */
export function normalizeSearchText(text: string): string {
  return foldLetters(text)
    .replace(/[\s._\-/\\]+/g, " ")
    .trim();
}

/** Signs that only part words elsewhere are what is looked for when nothing else is typed. */
export function searchWords(text: string): string[] {
  const words = normalizeSearchText(text).split(" ");
  return (words[0] ? words : [text.trim()]).filter(Boolean);
}

/** Its statement needs `ESCAPE '\\'`. */
export function searchLikePattern(query: string): string {
  return `${["", ...searchWords(query).map(escapeLike)].join("%")}%`;
}

export function matchesWordsInOrder(text: string, query: string): boolean {
  const words = searchWords(query);
  return holdsInOrder(normalizeSearchText(text), words) || holdsInOrder(text, words);
}

/** For short lists of options: the letters of the query in their order, with or without accents. */
export function pickerOptionMatches(
  query: string,
  candidates: readonly (string | undefined)[],
): boolean {
  const letters = [...soundsOf(query)];
  return (
    letters.length === 0 || candidates.some((text) => holdsInOrder(soundsOf(text ?? ""), letters))
  );
}

/**
 * How well a thing answers the query, higher being better: early words count, and most of all a label
 * that is the query or begins with it. `text` is all that is said of the thing, the label first.
 */
export function searchTextScore(label: string, text: string, query: string): number {
  const words = searchWords(query);
  if (words.length === 0) return 0;
  const name = foldLetters(label);
  const wanted = foldLetters(query.trim());
  const labelScore = name === wanted ? 200 : name.startsWith(wanted) ? 100 : 0;
  const positions = positionsInOrder(foldLetters(text), words);
  if (!positions) return labelScore - 1000;
  return positions.reduce((sum, at) => sum + (at === 0 ? 120 : Math.max(10, 80 - at)), labelScore);
}

/** Taken apart, so that a Korean syllable is found by its first sounds. */
function soundsOf(text: string): string {
  return foldLetters(text).normalize("NFD").trim();
}

function holdsInOrder(text: string, parts: readonly string[]): boolean {
  return positionsInOrder(text, parts) !== null;
}

/** Where each part first stands behind the one before it; null when one does not. */
function positionsInOrder(text: string, parts: readonly string[]): number[] | null {
  const positions = [];
  let from = 0;
  for (const part of parts) {
    const index = text.indexOf(part, from);
    if (index < 0) return null;
    positions.push(index);
    from = index + part.length;
  }
  return positions;
}
