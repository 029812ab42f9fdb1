/*
 * Checks the wording of `commitSummary` for lists of statuses, and its fallback for text that
 * holds no list.
 */
import { expect, test } from "vitest";
import { commitSummary } from "./commit-summary.ts";

/**
 * All files share one path, as only the status counts.
 */
const files = (...statuses: string[]) => JSON.stringify(statuses.map((s) => ({ s, p: "a" })));

test.each([
  [files("M", "UU", "??", "D"), "Commit 2 modified files, 1 added, 1 deleted"],
  [files("R", "M"), "Commit 1 modified file, 1 renamed"],
  [files(), "Commit 0 changed files"],
  ["{", "Commit changes"],
  [null, "Commit changes"],
])("%s reads as %s", (text, summary) => {
  expect(commitSummary(text)).toBe(summary);
});
