import { plural } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";

/** How a branch stands to its remote; empty when both have the same commits. */
export function distanceText(ahead: number, behind: number): string {
  const parts = [
    behind > 0 && plural(behind, { one: "# commit to pull", other: "# commits to pull" }),
    ahead > 0 && plural(ahead, { one: "# commit to push", other: "# commits to push" }),
  ];
  return joinList(parts.filter((part) => part !== false));
}

export function conflictsText(count: number): string {
  return plural(count, { one: "# file has conflicts", other: "# files have conflicts" });
}
