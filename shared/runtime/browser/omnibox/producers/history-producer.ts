/*
 * Makes rows of the pages that the typed query holds, scored against the best of them. Unless the
 * text is an address, the best page whose site name begins with it gets defaultRank 1.
 */
import { computed } from "mobx";
import { parseUrl } from "../../../../url/own-addresses.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { pageSuggestion } from "../suggestion-rows.ts";
import type { TypedQuery } from "../typed-query.ts";
import { completedRow, scoredAgainstBest } from "./source-scores.ts";

/** Pages of the history. The start of a visited site's name leads to that site. */
export class HistoryProducer {
  readonly requiresBrowse = true;

  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, pages, text } = this.typed;
    const completed = address ? -1 : completedRow(pages, text, ({ url }) => siteName(url));
    return scoredAgainstBest(pages, (page) => pageSuggestion("history", page)).map(
      (candidate, index) => (index === completed ? { ...candidate, defaultRank: 1 } : candidate),
    );
  }
}

function siteName(url: string): string {
  return parseUrl(url)?.hostname.replace(/^www\./, "") ?? "";
}
