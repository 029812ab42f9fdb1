import { computed } from "mobx";
import { unescapeMarkup } from "../../markup-text.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { TypedQuery } from "../typed-query.ts";
import { fallingScore } from "./source-scores.ts";

/**
 * What was typed behind an extension's keyword, which Enter sends, and then what the extension proposes. These rows hold
 * texts for the extension, and no addresses.
 */
export class ExtensionKeywordProducer {
  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { engine, text } = this.typed;
    if (!text || !engine.keywordMode?.inOmniboxMode) return [];
    const { activeDefaultSuggestion, activeSuggestions } = engine.keywordMode;
    const typedLabel = activeDefaultSuggestion && labelOf(activeDefaultSuggestion);
    const rows = activeSuggestions.map((suggestion, index) =>
      candidateOf(suggestion.content, labelOf(suggestion), fallingScore(index + 1)),
    );
    return [candidateOf(text, typedLabel || text, 1), ...rows];
  }
}

function candidateOf(content: string, label: string, score: number): SuggestionCandidate {
  const primary = { type: "navigate", url: content } as const;
  return { score, suggestion: { kind: "chrome-extension", label, primary } };
}

/** Extensions mark parts of a description, which is XML. */
function labelOf({ description = "" }: { description?: string }): string {
  return unescapeMarkup(description.replace(/<\/?(match|dim|url|em)>/gi, ""));
}
