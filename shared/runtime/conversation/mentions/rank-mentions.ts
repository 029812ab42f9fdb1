import { matchesWordsInOrder, searchTextScore } from "../../workspace/search/search-text.ts";
import type { MentionCandidate } from "./mention-rows.ts";

/** More than a few words can score. */
const activeTabBoost = 1000;

/** Those that match, the best first. */
export function rankMentionCandidates(
  candidates: readonly MentionCandidate[],
  query: string,
  activeTabId: string | undefined,
): MentionCandidate[] {
  return candidates
    .flatMap((candidate) => {
      const { label, subtitle, sourceCategory, tabId } = candidate;
      const text = [label, subtitle, sourceCategory].join(" ");
      if (!matchesWordsInOrder(text, query)) return [];
      const boost = tabId && tabId === activeTabId ? activeTabBoost : 0;
      return { candidate, score: searchTextScore(label, text, query) + boost };
    })
    .sort((a, b) => b.score - a.score || a.candidate.label.localeCompare(b.candidate.label))
    .map(({ candidate }) => candidate);
}
