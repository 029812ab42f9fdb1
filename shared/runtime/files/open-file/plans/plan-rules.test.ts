/*
 * Checks which lines count as items of a plan, and where its title comes from.
 */
import { expect, test } from "vitest";
import { planChecklistProgress } from "./plan-checklist.ts";
import { planTitle } from "./plan-rules.ts";

test("counts only the items at the top of a checklist", () => {
  // The line of d has another bullet and that of e is indented, so a, b, c and f count.
  const plan = "-[x] a\n- [X] b\n-  [ ] **c**\n* [ ] d\n  - [ ] e\n- [] f";
  expect(planChecklistProgress(plan)).toEqual({ checked: 2, total: 4, currentPhase: "c" });
});

test.each([
  ["intro\n## Ship the **API** ##", "a.md", "Ship the API"],
  ["# Learn C#", null, "Learn C#"],
  ["#hashtag", "plans/ship-the-feature.plan.md", "ship the feature"],
  [null, null, "Plan"],
])("names the plan %j at %j", (markdown, path, title) => {
  expect(planTitle(markdown, path)).toBe(title);
});
