import { action, computed, observableRef } from "mobx";
import { MAX_SUGGESTIONS, type OmniboxSuggestion, suggestionKey } from "./suggestion.ts";
import { initialSuggestionIndex, stepSuggestionIndex } from "./suggestion-index.ts";
import type { SuggestionsEngine } from "./suggestions-engine.ts";

/** The rows for a typed text, and which of them Enter takes. One that the user chose stays when others come late. */
export class SuggestionChoice {
  @observableRef private accessor chosen: { query: string; row: OmniboxSuggestion } | null = null;

  constructor(
    private readonly engine: Pick<SuggestionsEngine, "query" | "results">,
    /** Enter takes the text as it stands, and no page that begins so. */
    private readonly meansText: () => boolean = () => false,
  ) {}

  @computed get rows(): readonly OmniboxSuggestion[] {
    const { results } = this.engine;
    const { chosenRow } = this;
    if (!chosenRow || placeOf(chosenRow, results) >= 0) return results;
    return [...results.slice(0, MAX_SUGGESTIONS - 1), chosenRow];
  }

  @computed get index(): number {
    const { chosenRow, engine, rows } = this;
    if (chosenRow) return placeOf(chosenRow, rows);
    if (!this.meansText()) return initialSuggestionIndex(rows.length);
    return rows.findIndex(
      ({ kind, label }) => kind === "go-to-url" || (kind === "search" && label === engine.query),
    );
  }

  get row(): OmniboxSuggestion | null {
    return this.rows[this.index] ?? null;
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
