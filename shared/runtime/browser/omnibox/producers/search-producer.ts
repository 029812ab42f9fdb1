import { computed } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { searchSuggestion } from "../suggestion-rows.ts";
import type { TypedQuery } from "../typed-query.ts";

/** A search for the typed words. In a new tab they are for the agent first. */
export class SearchProducer {
  readonly requiresBrowse = true;

  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, apiBaseUrl, engine, text } = this.typed;
    if (!text || address) return [];
    const defaultRank = engine.profile === "browser-address" ? 2 : undefined;
    return [{ score: 1, defaultRank, suggestion: searchSuggestion(text, apiBaseUrl) }];
  }
}
