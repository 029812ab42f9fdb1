import { computed } from "mobx";
import { unescapeMarkup } from "../../markup-text.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { TypedQuery } from "../typed-query.ts";
import { fallingScore } from "./source-scores.ts";

/** What an extension proposes after its keyword. Its rows hold texts for the extension, and no addresses. */
export class ExtensionKeywordProducer {
  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { engine, text } = this.typed;
    if (!text || !engine.keywordMode?.inOmniboxMode) return [];
    const { activeDefaultSuggestion: first, activeSuggestions } = engine.keywordMode;
    const rows = activeSuggestions.map(({ content, description }, index) =>
      candidateOf(content, description, fallingScore(index + (first ? 1 : 0))),
    );
    return first ? [candidateOf(text, first.description, 1), ...rows] : rows;
  }
}

function candidateOf(content: string, description: string, score: number): SuggestionCandidate {
  return {
    score,
    suggestion: {
      kind: "chrome-extension",
      label: stripExtensionMarkup(description),
      primary: { type: "navigate", url: content },
    },
  };
}

/** Extensions mark parts of a description, which is XML. */
function stripExtensionMarkup(description = ""): string {
  return unescapeMarkup(description.replace(/<\/?(match|dim|url|em)>/gi, ""));
}
