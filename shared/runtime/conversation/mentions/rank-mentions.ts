import { compareTexts } from "../../../locale/lists.ts";
import type { BackgroundResource } from "../../workspace/panes/background-resources.ts";
import { matchesWordsInOrder, searchTextScore } from "../../workspace/search/search-text.ts";
import type { MentionCandidate } from "./mention-rows.ts";

/** More than a few words can score. */
const activeTabBoost = 1000;
/** A page or a shell that the user has a tab for, then one that runs without, is worth more than a word in a name. */
const viewedBoost = 500;
const hereBoost = 300;
const localBoost = 200;

/** The candidates that match, the best first. */
export function rankMentionCandidates(
  candidates: readonly MentionCandidate[],
  query: string,
  activeTabId: string | undefined,
  resources: readonly BackgroundResource[] = [],
): MentionCandidate[] {
  const boosts = new Map(resources.map((resource) => [resource.resourceId, boostOf(resource)]));
  return candidates
    .flatMap((candidate) => {
      const { browserTabId, label, sessionId, subtitle, sourceCategory, tabId } = candidate;
      const text = [label, subtitle, sourceCategory].join(" ");
      if (!matchesWordsInOrder(text, query)) return [];
      const resourceBoost = boosts.get(browserTabId ?? sessionId ?? "") ?? 0;
      const boost = tabId && tabId === activeTabId ? activeTabBoost : resourceBoost;
      return { candidate, score: searchTextScore(label, text, query) + boost };
    })
    .sort((a, b) => b.score - a.score || compareTexts(a.candidate.label, b.candidate.label))
    .map(({ candidate }) => candidate);
}

function boostOf({ isCurrentWindow, isLocalComputer, isViewed }: BackgroundResource): number {
  if (isViewed) return viewedBoost;
  if (isCurrentWindow) return hereBoost;
  return isLocalComputer ? localBoost : 0;
}
