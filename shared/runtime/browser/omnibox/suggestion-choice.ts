import { action, computed, observableRef } from "mobx";
import { MAX_SUGGESTIONS, type OmniboxSuggestion, suggestionKey } from "./suggestion.ts";
import {
  displayIndexFor,
  initialSuggestionIndex,
  stepSuggestionIndex,
  suggestionAtIndex,
} from "./suggestion-index.ts";
import type { SuggestionsEngine } from "./suggestions-engine.ts";

/** The rows for a typed text, and which of them Enter takes. One that the user chose stays when others come late. */
export class SuggestionChoice {
  @observableRef private accessor chosen: { query: string; row: OmniboxSuggestion } | null = null;

  constructor(private readonly engine: Pick<SuggestionsEngine, "query" | "results">) {}

  @computed get rows(): readonly OmniboxSuggestion[] {
    const { results } = this.engine;
    const { chosenRow } = this;
    if (!chosenRow || placeOf(chosenRow, results) >= 0) return results;
    return [...results.slice(0, MAX_SUGGESTIONS - 1), chosenRow];
  }

  @computed get index(): number {
    const { chosenRow, rows } = this;
    return chosenRow ? placeOf(chosenRow, rows) : initialSuggestionIndex(rows.length);
  }

  get row(): OmniboxSuggestion | null {
    return suggestionAtIndex(this.rows, this.index);
  }

  get displayIndex(): number {
    return displayIndexFor(this.index, this.rows.length);
  }

  @action move(delta: number) {
    const row = this.rows[stepSuggestionIndex(this.index, this.rows.length, delta)];
    this.chosen = row ? { query: this.engine.query, row } : null;
  }

  @action reset() {
    this.chosen = null;
  }

  /** Null while nobody has chosen one: another text has rows of its own. */
  get chosenRow(): OmniboxSuggestion | null {
    return this.chosen?.query === this.engine.query ? this.chosen.row : null;
  }
}

function placeOf(row: OmniboxSuggestion, rows: readonly OmniboxSuggestion[]): number {
  return rows.findIndex(
    (other) => other.kind === row.kind && suggestionKey(other) === suggestionKey(row),
  );
}
