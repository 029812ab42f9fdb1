/*
 * Merges the candidates of all producers into the list that is shown. Extension rows, if there are
 * any, displace the others. Then the default is picked, rows with a repeated address go, and the
 * default, the pinned rows and the rest by weighted score are added while the list and their kind
 * have room.
 */
import {
  MAX_SUGGESTIONS,
  type OmniboxSuggestion,
  type SuggestionKind,
  suggestionNavigateUrl,
} from "./suggestion.ts";

/** A suggestion as its producer yields it. */
export interface SuggestionCandidate {
  /** From 0 to 1, against others of the same producer. */
  score: number | null;
  /** Of all candidates that have one, the lowest becomes what Enter takes. */
  defaultRank?: number;
  /** Stands right behind the default. */
  isPinned?: true;
  suggestion: OmniboxSuggestion;
}

/**
 * Scores compare only rows of one producer; the weights set the kinds against each other. A best
 * bookmark reaches 1.05, a best search 0.85.
 */
export const SUGGESTION_KIND_WEIGHTS: Record<SuggestionKind, number> = {
  history: 1,
  bookmark: 1.05,
  search: 0.85,
  "go-to-url": 0.95,
  "chrome-extension": 1.1,
  thread: 1,
  answer: 1,
  "ask-ai": 1,
};

export const SUGGESTION_KIND_CAPS: Record<SuggestionKind, number> = {
  history: 4,
  bookmark: 2,
  search: 8,
  "go-to-url": 1,
  "chrome-extension": 8,
  thread: 4,
  answer: 1,
  "ask-ai": 1,
};

/** Of several rows that open the same page, the first by this order stays. */
export const SUGGESTION_KIND_ORDER: Record<SuggestionKind, number> = {
  history: 0,
  bookmark: 1,
  search: 2,
  "go-to-url": 3,
  "chrome-extension": 4,
  thread: 5,
  answer: 9,
  "ask-ai": 9,
};

/** Equals keep their order. */
export function rankSuggestions(all: readonly SuggestionCandidate[]): OmniboxSuggestion[] {
  const ofExtension = all.filter(({ suggestion }) => suggestion.kind === "chrome-extension");
  const candidates = ofExtension.length > 0 ? ofExtension : all;
  // Picked before repeats are removed, so that the default stays even if its kind comes late in
  // the order.
  const first = defaultOf(candidates);
  const others = withoutRepeats(candidates, first);
  const pinned = others.filter(({ isPinned }) => isPinned);
  // The sort is stable: equal weights keep the order by kind that withoutRepeats left, and within
  // a kind that of the input.
  const rest = others
    .filter(({ isPinned }) => !isPinned)
    .sort((a, b) => weightedScore(b) - weightedScore(a));
  const shown: OmniboxSuggestion[] = [];
  for (const candidate of [first, ...pinned, ...rest]) {
    if (!candidate || shown.length === MAX_SUGGESTIONS) continue;
    const { suggestion } = candidate;
    const ofKind = shown.filter(({ kind }) => kind === suggestion.kind);
    // A full kind is only passed over, as later rows of other kinds may still fit.
    if (ofKind.length === SUGGESTION_KIND_CAPS[suggestion.kind]) continue;
    shown.push(candidate === first ? { ...suggestion, isDefault: true } : suggestion);
  }
  return shown;
}

function defaultOf(candidates: readonly SuggestionCandidate[]): SuggestionCandidate | null {
  // Rows without a rank count as infinite. They are compared and not subtracted, since infinity
  // minus infinity is NaN.
  const rankOf = ({ defaultRank = Number.POSITIVE_INFINITY }: SuggestionCandidate) => defaultRank;
  const [best] = [...candidates].sort((a, b) =>
    rankOf(a) < rankOf(b) ? -1 : Number(rankOf(a) > rankOf(b)),
  );
  return best?.defaultRank === undefined ? null : best;
}

/** Without the default itself, too. */
function withoutRepeats(
  candidates: readonly SuggestionCandidate[],
  first: SuggestionCandidate | null,
): SuggestionCandidate[] {
  // Starting with the default's address drops other rows that open it. A null in the set has no
  // effect, as rows without an address pass before the lookup.
  const seen = new Set([first && suggestionNavigateUrl(first.suggestion)]);
  return candidates
    .filter((candidate) => candidate !== first)
    .sort((a, b) => orderOf(a) - orderOf(b))
    .filter(({ suggestion }) => {
      const url = suggestionNavigateUrl(suggestion);
      if (url === null) return true;
      const isNew = !seen.has(url);
      seen.add(url);
      return isNew;
    });
}

const orderOf = ({ suggestion }: SuggestionCandidate) => SUGGESTION_KIND_ORDER[suggestion.kind];

function weightedScore({ score, suggestion }: SuggestionCandidate): number {
  return (score ?? 0) * SUGGESTION_KIND_WEIGHTS[suggestion.kind];
}
