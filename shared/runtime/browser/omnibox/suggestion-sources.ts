/*
 * Builds the producers for one input and joins their rows into one ranked list. They share a
 * single TypedQuery, and the computed results collects their candidates, marks each as instant or
 * late, and hands them to rankSuggestions. A late answer changes its producer's results, and so
 * the list is derived anew. Call close when the input goes, or the reactions of the async
 * producers run on.
 */
import { computed } from "mobx";
import { AskAiProducer } from "./producers/ask-ai-producer.ts";
import { BookmarkProducer } from "./producers/bookmark-producer.ts";
import { CalculatorProducer } from "./producers/calculator-producer.ts";
import { ExtensionKeywordProducer } from "./producers/extension-keyword-producer.ts";
import { GoToUrlProducer } from "./producers/go-to-url-producer.ts";
import { HistoryProducer } from "./producers/history-producer.ts";
import { SearchProducer } from "./producers/search-producer.ts";
import { ThreadProducer } from "./producers/thread-producer.ts";
import { WebSuggestProducer } from "./producers/web-suggest-producer.ts";
import { rankSuggestions, type SuggestionCandidate } from "./rank-suggestions.ts";
import type { OmniboxSuggestion } from "./suggestion.ts";
import type { SuggestionProfile, SuggestionsEngine } from "./suggestions-engine.ts";
import { TypedQuery } from "./typed-query.ts";

/** Proposes rows of one kind for what is typed. */
export interface SuggestionProducer {
  /** Its rows open web pages. */
  readonly requiresBrowse?: boolean;
  /** Its rows come late. */
  readonly async?: boolean;
  /**
   * Read within a computed, so it has to be observable for late rows to appear.
   */
  readonly results: readonly SuggestionCandidate[];
  /**
   * Needed only by a producer that keeps something running, such as a reaction or a request.
   */
  close?(): void;
}

type ProducerClass = new (typed: TypedQuery) => SuggestionProducer;

// Among equal rows the order of the producers decides.

const NEW_TAB_PRODUCERS: readonly ProducerClass[] = [
  CalculatorProducer,
  ThreadProducer,
  HistoryProducer,
  BookmarkProducer,
  GoToUrlProducer,
  AskAiProducer,
  WebSuggestProducer,
  SearchProducer,
];

/**
 * Only this list has the extension keywords; chats and the AI row are only in the one for new
 * tabs.
 */
const ADDRESS_BAR_PRODUCERS: readonly ProducerClass[] = [
  CalculatorProducer,
  ExtensionKeywordProducer,
  HistoryProducer,
  BookmarkProducer,
  GoToUrlProducer,
  WebSuggestProducer,
  SearchProducer,
];

function producersForProfile(profile: SuggestionProfile): readonly ProducerClass[] {
  // Each profile but "new-tab" gets the address bar's producers.
  return profile === "new-tab" ? NEW_TAB_PRODUCERS : ADDRESS_BAR_PRODUCERS;
}

/** All that proposes rows for one input, each input with its own. */
export class SuggestionSources {
  private readonly producers: readonly SuggestionProducer[];

  constructor(private readonly engine: SuggestionsEngine) {
    const typed = new TypedQuery(engine);
    // An async producer begins to follow the text as soon as it is constructed.
    this.producers = producersForProfile(engine.profile).map((Producer) => new Producer(typed));
  }

  close() {
    for (const producer of this.producers) producer.close?.();
  }

  @computed get results(): readonly OmniboxSuggestion[] {
    const { canBrowse, keywordMode, query, runtime } = this.engine;
    if (!runtime || !query) return [];
    // Rows are copied to add the instant mark, which leaves the candidates cached by the producers
    // unchanged.
    const candidates = this.producers.flatMap(({ async, requiresBrowse, results }) =>
      requiresBrowse && !canBrowse
        ? []
        : results.map((candidate) => ({
            ...candidate,
            suggestion: { ...candidate.suggestion, instant: !async },
          })),
    );
    // rankSuggestions drops other kinds only if an extension row exists. The filter below also
    // covers keyword mode without one, where the list must stay empty.
    if (!keywordMode?.inOmniboxMode) return rankSuggestions(candidates);
    // The address of any other row would go to the extension.
    return rankSuggestions(
      candidates.filter(({ suggestion }) => suggestion.kind === "chrome-extension"),
    );
  }
}
