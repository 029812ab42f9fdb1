/*
 * Checks how countTests sorts the tests of a report into passes and failures, with one invented
 * file for each way a run can end.
 */
import { expect, test } from "vitest";
import { countTests } from "./test-report.ts";

test("a test that never ran and a file that did not load count as failed", () => {
  const file = (name: string, status: string, ...statuses: string[]) => {
    const assertionResults = statuses.map((one, index) => ({ fullName: `${index}`, status: one }));
    return { name, status, assertionResults };
  };
  const testResults = [
    file("mixed", "failed", "passed", "failed", "skipped", "todo"),
    file("died", "passed", "pending"),
    file("unloaded", "failed"),
    file("died while loading", "passed"),
  ];
  expect(countTests({ testResults })).toEqual({
    passed: 1,
    failed: [
      { fullName: "1", file: "mixed" },
      { fullName: "0", file: "died" },
      { file: "unloaded" },
      { file: "died while loading" },
    ],
  });
});
