/** Lower case, with one blank for whatever parts the words of a name or a path. */
export function normalizeSearchText(text: string): string {
  return text
    .toLowerCase()
    .replace(/[\s._\-/\\]+/g, " ")
    .trim();
}

export function searchWords(text: string): string[] {
  return normalizeSearchText(text).split(" ").filter(Boolean);
}

/** Narrows what is read; a "%" among the words still needs `matchesWordsInOrder`. */
export function searchLikePattern(query: string): string {
  return `${["", ...searchWords(query)].join("%")}%`;
}

export function matchesWordsInOrder(text: string, query: string): boolean {
  return holdsInOrder(normalizeSearchText(text), searchWords(query));
}

/** For short lists of options: the letters of the query in their order, with or without accents. */
export function pickerOptionMatches(
  query: string,
  candidates: readonly (string | undefined)[],
): boolean {
  const letters = [...fold(query)];
  return letters.length === 0 || candidates.some((text) => holdsInOrder(fold(text ?? ""), letters));
}

/**
 * How well a thing answers the query, higher being better: early words count, and most of all a label
 * that is the query or begins with it. `text` is all that is said of the thing, the label first.
 */
export function searchTextScore(label: string, text: string, query: string): number {
  const words = searchWords(query);
  if (words.length === 0) return 0;
  const name = label.toLowerCase();
  const wanted = query.trim().toLowerCase();
  const labelScore = name === wanted ? 200 : name.startsWith(wanted) ? 100 : 0;
  const positions = positionsInOrder(text.toLowerCase(), words);
  if (!positions) return labelScore - 1000;
  return positions.reduce((sum, at) => sum + (at === 0 ? 120 : Math.max(10, 80 - at)), labelScore);
}

function fold(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .trim();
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
