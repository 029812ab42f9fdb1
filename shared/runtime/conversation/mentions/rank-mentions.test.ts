/*
 * Checks that the boosts for tabs and windows settle the order of pages whose names match the
 * query equally well.
 */
import { expect, test } from "vitest";
import type { BackgroundResource } from "../../workspace/panes/background-resources.ts";
import type { MentionCandidate } from "./mention-rows.ts";
import { rankMentionCandidates } from "./rank-mentions.ts";

test("of pages with one name, the one that has a tab here comes first", () => {
  const page = { type: "browser-tab", label: "Welcome", iconName: "globe" } as const;
  const candidates: MentionCandidate[] = [
    { ...page, id: "there", browserTabId: "there" },
    { ...page, id: "left", browserTabId: "left" },
    { ...page, id: "tab", type: "tab", tabId: "tab", browserTabId: "open" },
  ];
  // The boosts are 200 for "there", 300 for "left" and 500 for "open", as being viewed is tested
  // before being in the current window. The candidates above stand in the reverse order, so an
  // unsorted list would fail.
  const resources = [
    { resourceId: "there", isLocalComputer: true },
    { resourceId: "left", isLocalComputer: true, isCurrentWindow: true },
    { resourceId: "open", isLocalComputer: true, isCurrentWindow: true, isViewed: true },
  ] as BackgroundResource[];
  const ranked = rankMentionCandidates(candidates, "wel", undefined, resources);
  expect(ranked.map(({ id }) => id)).toEqual(["tab", "left", "there"]);
});
