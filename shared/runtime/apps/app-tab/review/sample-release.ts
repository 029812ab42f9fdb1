/*
 * Makes the rows that a scenario needs for its releases: the app's drive item, the release jobs
 * with their logs, and the domain. Times are counted back from the moment of the call, so the
 * sample keeps its age whenever it is opened. Jobs are rebuilt at each call, and sampleLog finds
 * one again by an id that depends on its age in minutes and not on the clock.
 */
import type { SqlRow } from "../../../../sync/engine.ts";
import type { AppLogLine } from "../../../../types/app-preview.ts";
import type { ReviewScenario } from "./review-scenarios.ts";

const minuteMs = 60_000;
const commitHash = "mock-published-commit";
const hostname = "ideas.example.com";

/** What the row of an app in the drive says of its releases. */
export function sampleItem({ commit, domain, hasEdits, id }: ReviewScenario): SqlRow {
  const isNew = id === "idle" || domain === "needs-release";
  const app_published_at = isNew ? null : Date.now() - 25 * minuteMs;
  // Without a commit the row has no app id, repo or hashes, just the publish time.
  if (!commit) return { app_published_at };
  // The hashes show how far the commit has come: "saved" sets commit_hash alone, "released" sets
  // all three to the same hash, and a value between them leaves deployed_commit_hash null.
  const isPublished = commit !== "saved";
  return {
    app_id: "sample",
    app_repo_id: "sample",
    commit_hash: commitHash,
    uncommitted_count: hasEdits ? 3 : 0,
    published_commit_hash: isPublished ? commitHash : null,
    deployed_commit_hash: commit === "released" ? commitHash : null,
    app_published_at,
    app_is_public: domain && domain !== "needs-public" ? 1 : 0,
  };
}

/** The newest first. */
export function sampleJobs({ commit, id }: ReviewScenario): SqlRow[] {
  // The id is checked before the commit, so a scenario that is publishing shows its one queued job
  // even if its commit is "released".
  if (id === "publishing") return [sampleJob("queued", 0)];
  if (id === "publish-error") return [failedJob()];
  return commit === "released" ? releasedJobs() : [];
}

function failedJob(): SqlRow {
  return sampleJob("failed", 1, "Deploy failed");
}

function releasedJobs(): SqlRow[] {
  return [
    sampleJob(
      "succeeded",
      22,
      "",
      "Built dashboard in 18.4s\nDeployed transaction-sync\nHealth checks passed",
    ),
    sampleJob(
      "failed",
      1560,
      "The dashboard did not answer its health check on port 8080.",
      "Build completed\nStarted release machine\nHealth check failed after 10 attempts",
    ),
    sampleJob(
      "succeeded",
      5760,
      "",
      "Built dashboard in 20.1s\nDeployed all components\nHealth checks passed",
    ),
  ];
}

/** What the release has written, with its error at the end. */
export function sampleLog(jobId: string): AppLogLine[] {
  // Looks through the released and failed jobs, whatever the scenario is. The queued job is not
  // among them, so its log is empty, as for an unknown id.
  const job = [...releasedJobs(), failedJob()].find(({ id }) => id === jobId);
  if (!job) return [];
  // Empty texts are dropped, since splitting empty logs still gives one empty line. The failed job
  // has no logs, so its log is the single line "Deploy failed".
  const lines = [...String(job.logs).split("\n"), String(job.error)].filter(Boolean);
  return lines.map((message, index) => ({
    message,
    stream: message === job.error ? "stderr" : "stdout",
    timestamp: Number(job.created_at) + index,
  }));
}

function sampleJob(status: string, minutesAgo: number, error = "", logs = ""): SqlRow {
  const created_at = Date.now() - minutesAgo * minuteMs;
  // The age is the id, padded to six digits: 22 minutes gives "000022". Two jobs of the same age
  // would share an id, and sampleLog would find the first.
  return {
    id: `${minutesAgo}`.padStart(6, "0"),
    status,
    error,
    logs,
    published_commit_hash: commitHash,
    created_at,
    finished_at: created_at + 3 * minuteMs,
  };
}

/** The row of the host name that leads to the app. */
export function sampleDomain({ domain }: ReviewScenario): SqlRow | null {
  const statuses: Record<string, string> = {
    active: "active",
    error: "error",
    "pending-certificate": "pending_certificate",
    "pending-dns": "pending_dns",
    checking: "pending_dns",
  };
  // A domain that the table lacks, such as "needs-public" or "needs-release", gives no status and
  // so no row, just like no domain at all.
  const status = domain && statuses[domain];
  if (!status) return null;
  const records = [
    { type: "A", name: hostname, value: "192.0.2.10", purpose: "traffic" },
    { type: "AAAA", name: hostname, value: "2001:db8::10", purpose: "traffic" },
    { type: "TXT", name: `_ownership.${hostname}`, value: "sample-0000", purpose: "ownership" },
    {
      type: "CNAME",
      name: `_acme-challenge.${hostname}`,
      value: `${hostname}.hosting.example`,
      purpose: "acme",
    },
  ];
  return {
    hostname,
    status,
    dns_records: JSON.stringify(records),
    validation_error:
      status === "error" ? "TXT ownership record is missing or still propagating." : null,
    last_checked_at: Date.now() - 45_000,
  };
}
