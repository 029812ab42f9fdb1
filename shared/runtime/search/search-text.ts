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
  const normalized = normalizeSearchText(text);
  let from = 0;
  for (const word of searchWords(query)) {
    const index = normalized.indexOf(word, from);
    if (index < 0) return false;
    from = index + word.length;
  }
  return true;
}
