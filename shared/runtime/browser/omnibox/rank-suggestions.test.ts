/*
 * Checks the order, the merging and the limits of rankSuggestions. Rows built by candidate get an
 * address from their label, so they are separate pages unless a test passes one url to several.
 * labelsOf reduces the outcome to labels, with a star behind the default.
 */
import { expect, test } from "vitest";
import { rankSuggestions, type SuggestionCandidate } from "./rank-suggestions.ts";
import type { SuggestionKind } from "./suggestion.ts";

type Options = Partial<Omit<SuggestionCandidate, "suggestion">> & { url?: string };

function candidate(kind: SuggestionKind, label: string, options: Options = {}) {
  const { url = `https://${label}.test/`, ...placing } = options;
  // These kinds get no address, so they are not merged as the same page.
  const primary = ["answer", "ask-ai"].includes(kind)
    ? ({ type: "copy", text: label } as const)
    : ({ type: "navigate", url } as const);
  return { score: null, ...placing, suggestion: { kind, label, primary } };
}

const labelsOf = (candidates: SuggestionCandidate[]) =>
  rankSuggestions(candidates).map(({ label, isDefault }) => label + (isDefault ? "*" : ""));

test("puts the default first, then an answer and what else is pinned, and the rest by weight", () => {
  const answer = candidate("answer", "4", { isPinned: true });
  const ask = candidate("ask-ai", "ask", { isPinned: true, defaultRank: 2 });
  const site = candidate("history", "site", { score: 0.2, defaultRank: 1 });
  const others = [
    candidate("history", "unscored"),
    candidate("search", "search", { score: 1 }),
    candidate("history", "page", { score: 0.9 }),
    candidate("bookmark", "mark", { score: 0.9 }),
  ];
  // By weight: mark 0.9 × 1.05 = 0.945, page 0.9, search 1 × 0.85 = 0.85, and unscored 0.
  const rest = ["mark", "page", "search", "unscored"];
  expect(labelsOf([...others, answer, ask, site])).toEqual(["site*", "4", "ask", ...rest]);
  expect(labelsOf([...others, answer, ask])).toEqual(["ask*", "4", ...rest]);
});

test("shows each page once, as its default or else by kind", () => {
  const url = "https://same.test/";
  const mark = candidate("bookmark", "mark", { url, score: 1 });
  const page = candidate("history", "page", { url, score: 0.1 });
  // The history row stays by its kind, although 0.1 is far below the bookmark's 1.05.
  expect(labelsOf([mark, page])).toEqual(["page"]);
  expect(labelsOf([mark, page, candidate("go-to-url", "go", { url, defaultRank: 0 })])).toEqual([
    "go*",
  ]);
});

test("ends each kind at its own limit, and the list at eight", () => {
  const many = (kind: SuggestionKind, count: number) =>
    Array.from({ length: count }, (_, index) => candidate(kind, `${kind}${index}`));
  expect(labelsOf(many("history", 5))).toHaveLength(4);
  // All scores count as 0, so the order of kinds puts two bookmarks first, and six searches fill
  // the list.
  expect(labelsOf([...many("search", 12), ...many("bookmark", 3)])).toHaveLength(8);
  // A single extension row drives out all others.
  expect(labelsOf([...many("history", 5), ...many("chrome-extension", 1)])).toEqual([
    "chrome-extension0",
  ]);
  expect(labelsOf([])).toEqual([]);
});
