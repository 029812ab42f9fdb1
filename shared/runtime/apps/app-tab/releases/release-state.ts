import type { DeployJob } from "./deploy-job.ts";

/** Where an app stands on its way from edits to what its users get. */
export type ReleaseState =
  | { kind: "hidden" | "clean" | "unsaved" | "saving" | "ready-to-publish" | "publishing" }
  | { kind: "published-not-released" | "released" }
  /** Only the checkout has the last commits. Others may have pushed theirs before. */
  | { kind: "merging" | "behind" | "unpushed" }
  | { kind: "publish-failed"; error: string }
  | { kind: "waiting-to-release" | "releasing"; jobId: string }
  /** A release of another version may go on. */
  | { kind: "release-failed"; jobId: string | null; hasPreviousRelease: boolean };

export interface ReleaseFacts {
  /** Its repository is known and there. */
  hasRepository: boolean;
  isDirty: boolean;
  isMerging: boolean;
  commitsAhead: number;
  commitsBehind: number;
  isSaving: boolean;
  /** A request to publish or to release is under way. */
  isAsking: boolean;
  publishError: string | null;
  /** The last commit of the checkout, the one that was published last, and the one that runs. */
  commitHash: string | null;
  publishedCommitHash: string | null;
  deployedCommitHash: string | null;
  /** An app of nothing but skills is live as soon as it is published. */
  needsRelease: boolean;
  /** The release that is under way, which has no status until its row is there. */
  openJob: { id: string; status: string | null } | null;
  newestJob: Pick<DeployJob, "id" | "status" | "publishedCommitHash"> | null;
}

/** The first rule that holds decides. */
export function releaseStateOf(facts: ReleaseFacts): ReleaseState {
  const { commitHash, deployedCommitHash, newestJob, openJob, publishError } = facts;
  const isPublished = commitHash !== null && commitHash === facts.publishedCommitHash;
  const hasPreviousRelease = deployedCommitHash !== null;

  if (!facts.hasRepository) return { kind: "hidden" };
  if (facts.isMerging) return { kind: "merging" };
  // The rows tell of its commit, and then of its push, before the service has answered.
  if (facts.isSaving) return { kind: "saving" };
  if (facts.isDirty) return { kind: "unsaved" };
  if (facts.commitsAhead > 0) {
    return { kind: facts.commitsBehind > 0 ? "behind" : "unpushed" };
  }
  if (isPublished && !facts.needsRelease) return { kind: "released" };
  if (openJob) {
    const isRunning = openJob.status === "running";
    return { kind: isRunning ? "releasing" : "waiting-to-release", jobId: openJob.id };
  }
  if (facts.isAsking) return { kind: "publishing" };
  if (
    newestJob?.status === "failed" &&
    isPublished &&
    newestJob.publishedCommitHash === commitHash
  ) {
    return { kind: "release-failed", jobId: newestJob.id, hasPreviousRelease };
  }
  if (publishError !== null) {
    return isPublished
      ? { kind: "release-failed", jobId: null, hasPreviousRelease }
      : { kind: "publish-failed", error: publishError };
  }
  if (commitHash === null || (!isPublished && commitHash === deployedCommitHash)) {
    return { kind: "clean" };
  }
  if (!isPublished) return { kind: "ready-to-publish" };
  return { kind: commitHash === deployedCommitHash ? "released" : "published-not-released" };
}
