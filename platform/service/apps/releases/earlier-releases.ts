/*
 * Publishes an app at its commit and writes `count` finished rows of `deploy_jobs` for it, in one
 * transaction. The ids derive from the app and the number of the release, so a second call meets
 * the same rows instead of adding more. An app that isn't found or has no commit is left as it is.
 */
import { createHash } from "node:crypto";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { ServiceParts } from "../../parts.ts";
import { findApp } from "../known-app.ts";

const everyMs = 3_600_000;

const failure = "components/board/main.ts:3: Unterminated string literal";

/** Gives a new app a history, as if it had been released once an hour. Of three releases one has failed, and none runs. */
export function addEarlierReleases(
  parts: Pick<ServiceParts, "clock" | "containers" | "database" | "publishedApps" | "rows">,
  appId: string,
  count: number,
): void {
  const { clock, database, publishedApps, rows } = parts;
  const app = findApp(parts, appId);
  const commit = rows.read("drive_items", appId)?.commit_hash;
  if (!app || !commit || count === 0) return;
  const now = clock.now();
  database.transaction(() => {
    publishedApps.publish(app, commit);
    for (let number = 1; number <= count; number++) {
      const id = deterministicUuid(appId, `release ${number}`);
      const isFailed = number % 3 === 0;
      // The newest began an hour ago: with a count of 3 they start 3, 2 and 1 hours before now.
      const started_at = now - (count - number + 1) * everyMs;
      // A made-up hash of 40 hex digits that differs from row to row; the app's real commit goes
      // to `publish`.
      const published_commit_hash = createHash("sha1").update(id).digest("hex");
      const lines = [
        `Fetching the files of ${published_commit_hash.slice(0, 7)} …`,
        "Building Board …",
      ];
      rows.write("deploy_jobs", id, {
        space_id: app.spaceId,
        drive_item_id: appId,
        status: isFailed ? "failed" : "succeeded",
        stage: isFailed ? "deploying" : "releasing",
        published_commit_hash,
        source_type: "repo",
        attempt_count: 1,
        max_attempts: 3,
        logs: (isFailed ? lines : [...lines, "Starting Board …", "The app is live."]).join("\n"),
        error: isFailed ? failure : null,
        started_at,
        finished_at: started_at + 4000,
        created_at: started_at,
        updated_at: started_at + 4000,
      });
    }
  });
}
