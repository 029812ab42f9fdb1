import { computed } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { goToUrlSuggestion } from "../suggestion-rows.ts";
import type { TypedQuery } from "../typed-query.ts";

export class GoToUrlProducer {
  readonly requiresBrowse = true;

  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, text } = this.typed;
    if (!address) return [];
    return [{ score: 1, defaultRank: 0, suggestion: goToUrlSuggestion(text, address) }];
  }
}
