/*
 * Checks when a failed release may be tried again, and how its error is cut down to one line. The
 * cases pass raw rows through deployJobOf, so the reading of the columns is tested along with the
 * rule.
 */
import { expect, test } from "vitest";
import { canDeployAgain, deployJobOf, shortDeployError } from "./deploy-job.ts";

const released = JSON.stringify([{ success: true }, { success: true }]);
const halfReleased = JSON.stringify([{ success: true }, { success: false }]);
/**
 * The fingerprint equals the deployed commit hash below, so the component results alone decide the
 * two cases that spread this row.
 */
const upload = { source_type: "upload", source_fingerprint: "live" };

test.each<[string, Record<string, unknown>, boolean]>([
  ["the published commit", { published_commit_hash: "new" }, true],
  ["one before it", { published_commit_hash: "old" }, false],
  ["one that did not fail", { published_commit_hash: "new", status: "succeeded" }, false],
  ["an upload that is live", { ...upload, component_results: released }, false],
  ["an upload that is live in part", { ...upload, component_results: halfReleased }, true],
  ["an upload without a trace", { source_type: "upload" }, false],
  ["neither commit nor upload", { source_fingerprint: "live" }, false],
])("offers another try for a failed release of %s: %s", (_, row, expected) => {
  const job = deployJobOf({ id: "j", status: "failed", ...row });
  const now = { publishedCommitHash: "new", deployedCommitHash: "live" };
  expect(canDeployAgain(job, now)).toBe(expected);
});

// Of 200 letters, 139 stay and the ellipsis makes 140.
test.each([
  ["\n  \n  Expected ; \n at line 3", "Expected ;"],
  ["x".repeat(200), `${"x".repeat(139)}…`],
  [" \n", "Deploy failed."],
])("tells a failure in one line", (text, line) => {
  expect(shortDeployError(text)).toBe(line);
});
