import { t } from "@lingui/core/macro";
import { isRecord, listOf, parseJson, textOf } from "../../../../json.ts";
import { formatExactMoment } from "../../../../locale/date-texts.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { StatusTone } from "./status-tone.ts";

/** One release of an app, from the moment at which it was asked for. */
export interface DeployJob {
  id: string;
  /** "queued", "running", "succeeded", "failed", "cancelled", or a word that is new here. */
  status: string;
  error: string;
  /** The commit that it releases, or what was uploaded in place of one. */
  source: string | null;
  publishedCommitHash: string | null;
  /** Each of its parts was released. */
  hasReleasedAll: boolean;
  createdAt: number | null;
  finishedAt: number | null;
}

export function deployJobOf(row: SqlRow): DeployJob {
  const publishedCommitHash = textOf(row.published_commit_hash) || null;
  const upload = row.source_type === "upload" && textOf(row.source_fingerprint);
  const results = listOf(parseJson(row.component_results));
  return {
    id: String(row.id),
    status: textOf(row.status) ?? "",
    error: textOf(row.error) ?? "",
    source: publishedCommitHash ?? (upload || null),
    publishedCommitHash,
    hasReleasedAll:
      results.length > 0 && results.every((result) => isRecord(result) && result.success === true),
    createdAt: Number(row.created_at) || null,
    finishedAt: Number(row.finished_at) || null,
  };
}

export function isOpenJob({ status }: DeployJob): boolean {
  return status === "queued" || status === "running";
}

/** Where an app stands while somebody looks at its earlier releases. */
interface ReleasedCommits {
  publishedCommitHash: string | null;
  deployedCommitHash: string | null;
}

/** A failed release is worth another try while its commit is the published one and not live already. */
export function canDeployAgain(job: DeployJob, now: ReleasedCommits): boolean {
  if (job.status !== "failed" || !job.source) return false;
  const { publishedCommitHash: published } = now;
  if (job.publishedCommitHash && published && job.publishedCommitHash !== published) return false;
  return !job.hasReleasedAll || job.source !== now.deployedCommitHash;
}

export function deployJobTitle({ id }: DeployJob): string {
  return t`Deploy ${{ id: id.slice(0, 6) }}`;
}

export function deployJobSummary({ createdAt, status }: DeployJob): string {
  return joinDetails(statusLabel(status), createdAt && formatExactMoment(createdAt));
}

export function deployJobTone({ status }: DeployJob): StatusTone {
  switch (status) {
    case "succeeded":
      return "green";
    case "failed":
      return "red";
    case "running":
      return "blue";
    case "queued":
      return "orange";
    default:
      return "neutral";
  }
}

/** What a compiler or a program says first, as far as it fits into a line. */
export function shortDeployError(text: string): string {
  const line = text
    .split("\n")
    .map((one) => one.trim())
    .find(Boolean);
  if (!line) return t`Deploy failed.`;
  return line.length > 140 ? `${line.slice(0, 139)}…` : line;
}

export function joinDetails(...details: (string | null | undefined | 0)[]): string {
  return details.filter(Boolean).join(" · ");
}

function statusLabel(status: string): string | null {
  switch (status) {
    case "succeeded":
      return t`Succeeded`;
    case "failed":
      return t`Failed`;
    case "running":
      return t`Running`;
    case "queued":
      return t`Queued`;
    case "cancelled":
      return t`Cancelled`;
    default:
      return null;
  }
}
