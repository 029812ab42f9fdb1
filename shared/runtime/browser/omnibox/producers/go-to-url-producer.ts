/*
 * Offers the row that opens a typed address, and none for other text. Its defaultRank of 0 puts it
 * before the ranks 1 and 2 that other producers give.
 */
import { computed } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { goToUrlSuggestion } from "../suggestion-rows.ts";
import type { TypedQuery } from "../typed-query.ts";

export class GoToUrlProducer {
  readonly requiresBrowse = true;

  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, runtime, text } = this.typed;
    if (!address || !runtime) return [];
    const suggestion = goToUrlSuggestion(text, address, runtime.browser.faviconOf(address));
    return [{ score: 1, defaultRank: 0, suggestion }];
  }
}
