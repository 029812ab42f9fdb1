// The place of the chosen row in a list of suggestions. -1 is no choice; the first row then counts.

export const DEFAULT_SUGGESTION_INDEX = 0;

export function initialSuggestionIndex(count: number): number {
  return count > 0 ? DEFAULT_SUGGESTION_INDEX : -1;
}

export function displayIndexFor(index: number, count: number): number {
  return count > 0 ? Math.max(index, 0) : -1;
}

export function suggestionAtIndex<Row>(rows: readonly Row[], index: number): Row | null {
  return rows[Math.max(index, 0)] ?? null;
}

export function clampSuggestionIndex(index: number, count: number): number {
  return Math.min(Math.max(index, 0), count - 1);
}

/** Stops at the ends. */
export function stepSuggestionIndex(index: number, count: number, delta: number): number {
  return clampSuggestionIndex(Math.max(index, 0) + delta, count);
}

/** Goes on at the other end. */
export function cycleSuggestionIndex(index: number, count: number, delta: number): number {
  return count > 0 ? (((Math.max(index, 0) + delta) % count) + count) % count : -1;
}
