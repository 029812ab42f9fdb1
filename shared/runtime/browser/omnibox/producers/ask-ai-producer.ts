/*
 * Yields one pinned row that hands the typed text over as a prompt, or none without a runtime.
 * Rank 2 lets a completed site or chat (rank 1) become the default first; with an address it has
 * no rank.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { TypedQuery } from "../typed-query.ts";

export class AskAiProducer {
  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, runtime, text } = this.typed;
    if (!runtime) return [];
    return [
      {
        score: null,
        isPinned: true,
        defaultRank: address ? undefined : 2,
        suggestion: {
          kind: "ask-ai",
          label: t`Ask Tovane`,
          subtitle: text,
          primary: { type: "ask-ai", prompt: text },
        },
      },
    ];
  }
}
