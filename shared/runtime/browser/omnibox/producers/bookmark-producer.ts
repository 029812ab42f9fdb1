/*
 * Asks the runtime's bookmarks for matches to the text and scales their scores so that the best
 * gets 1. Without a runtime there are no rows, and no bookmark carries a defaultRank of its own.
 */
import { computed } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { pageSuggestion } from "../suggestion-rows.ts";
import type { TypedQuery } from "../typed-query.ts";
import { scoredAgainstBest } from "./source-scores.ts";

const suggestedBookmarks = 3;

export class BookmarkProducer {
  readonly requiresBrowse = true;

  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { runtime, text } = this.typed;
    const bookmarks = runtime?.bookmarks.suggest(text, suggestedBookmarks) ?? [];
    return scoredAgainstBest(bookmarks, (bookmark) => pageSuggestion("bookmark", bookmark));
  }
}
