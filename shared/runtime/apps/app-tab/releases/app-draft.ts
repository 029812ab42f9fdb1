import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction, when } from "mobx";
import { toError } from "../../../../to-error.ts";
import { pushFailureText } from "../../../files/git/git-failures.ts";
import type { GitStore } from "../../../files/git/git-store.ts";
import { AppsApi } from "../../../ground/api/apps-api.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { GitApi } from "../../../ground/api/git-api.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { OpenApp } from "../open-app.ts";
import { type DraftBar, draftBarOf } from "./draft-bar.ts";
import { type ReleaseState, releaseStateOf } from "./release-state.ts";

/** The service builds nothing while it answers, but may have to fetch the app first. */
const publishTimeoutMs = 11 * 60_000;

/** By then the rows have told what came of a request, even when the page hears of them by sync alone. */
const newsTimeoutMs = 10_000;

/** Takes an app from edits to a release. How far it has come is read from rows, so all windows show the same. */
export class AppDraft {
  @observable accessor isSaving = false;
  /** The user is asked whether to publish. */
  @observable accessor isConfirming = false;
  /** A request to publish or to release is under way. */
  @observable private accessor isAsking = false;
  /** With the commit after which it was tried: another one ends it, whoever has made that, once it is pushed. */
  @observableRef private accessor saveFailure: { text: string; commitHash: string | null } | null =
    null;
  /** With the release before it: another one ends it. */
  @observableRef private accessor publishFailure: { text: string; jobId?: string } | null = null;
  /** The release that the service has promised, until its row is there. */
  @observable private accessor promisedJobId: string | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly app: OpenApp) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.canPublish,
        (canPublish) => {
          // Else the question would come back unasked after the next save.
          if (!canPublish) this.isConfirming = false;
        },
      ),
      reaction(
        () => this.app.releases.jobs.some(({ id }) => id === this.promisedJobId),
        (isThere) => {
          // Its row may go again, with the app or behind newer ones.
          if (isThere) this.promisedJobId = null;
        },
      ),
      reaction(
        () => this.openJob?.id,
        (_, endedId) => this.tellFailure(endedId),
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** An app of nothing but skills is live as soon as it is published. */
  get needsRelease(): boolean {
    return this.app.details.uiAndProcessComponents.length > 0;
  }

  get isDirty(): boolean {
    return this.app.data.hasGitRepo && this.app.data.uncommittedCount > 0;
  }

  /** Until a release has ended, wherever it was begun. */
  get isPublishing(): boolean {
    return this.isAsking || this.openJob !== null;
  }

  get isWorking(): boolean {
    const { appId, runtime } = this.app;
    return this.isSaving || this.isPublishing || (runtime.drive.git?.isGitOp(appId) ?? false);
  }

  get saveError(): string | null {
    const { saveFailure } = this;
    const { commitHash, commitsAhead } = this.app.data;
    const goesOn = saveFailure?.commitHash === commitHash || commitsAhead > 0;
    return goesOn && saveFailure ? saveFailure.text : null;
  }

  get publishError(): string | null {
    const { text = null, jobId } = this.publishFailure ?? {};
    return jobId === this.app.releases.newest?.id ? text : null;
  }

  @computed get state(): ReleaseState {
    const { data, releases } = this.app;
    const { commitHash, deployedCommitHash, hasGitRepo, publishedCommitHash } = data;
    const { commitsAhead, commitsBehind, conflictCount, gitOperation } = data;
    return releaseStateOf({
      hasRepository: hasGitRepo,
      isDirty: this.isDirty,
      // Git takes no commit then.
      isMerging: conflictCount > 0 || gitOperation === "merge" || gitOperation === "rebase",
      commitsAhead,
      commitsBehind,
      isSaving: this.isSaving,
      isAsking: this.isAsking,
      publishError: this.publishError,
      commitHash,
      publishedCommitHash,
      deployedCommitHash,
      needsRelease: this.needsRelease,
      openJob: this.openJob,
      newestJob: releases.newest,
    });
  }

  /** Null while there is nothing to do. */
  @computed get bar(): DraftBar | null {
    return draftBarOf(this.app);
  }

  // ---- saving

  async save(): Promise<void> {
    if (!this.isSaving) await this.app.carryOut("Save", () => this.commit());
  }

  private async commit(): Promise<void> {
    const { appId, data, runtime, spaceId } = this.app;
    const { commitHash } = data;
    runInAction(() => {
      this.isSaving = true;
      this.saveFailure = null;
    });
    try {
      const message = `Save - ${new Date().toISOString()}`;
      await new GitApi(runtime.api.rpc).gitCommitAndPush(spaceId, appId, message);
      await untilNews(() => data.commitHash !== commitHash);
    } catch (error) {
      const text = pushFailureText(failureText(error));
      runInAction(() => {
        this.saveFailure = { text, commitHash };
      });
      // The toolbar often has no room for it. Without a new commit only, as an answer may be lost too.
      if (this.saveError !== null) runtime.toast.error(text);
    }
    runInAction(() => {
      this.isSaving = false;
    });
  }

  /** With what other repositories have, which also ask and tell what is needed. */
  async withGit(work: (git: GitStore, itemId: string) => unknown): Promise<void> {
    const { appId, runtime } = this.app;
    const open = () =>
      runtime.drive.openGit().catch((error) => {
        runtime.toast.error(failureText(error));
      });
    const git = runtime.drive.git ?? (await open());
    if (!git) return;
    runInAction(() => {
      this.saveFailure = null;
    });
    await work(git, appId);
  }

  // ---- publishing

  /** The user is asked first. */
  async requestPublish(): Promise<void> {
    if (this.isWorking) return;
    await this.app.carryOut("Publish app", async () =>
      runInAction(() => {
        this.isConfirming = true;
      }),
    );
  }

  @action cancelPublish() {
    this.isConfirming = false;
  }

  async confirmPublish(): Promise<void> {
    if (this.isWorking) return;
    this.cancelPublish();
    await this.publish();
  }

  private publish(): Promise<void> {
    const { appId, data, runtime } = this.app;
    const { commitHash } = data;
    return this.ask(async (signal) => {
      const answer = await new AppsApi(runtime.api.rpc).publish(appId, signal);
      const { deployError, deployJobId } = answer;
      runInAction(() => {
        this.promisedJobId = deployJobId;
      });
      if (deployError) throw new Error(deployError);
      if (!answer.ok) throw new Error(t`Publish failed`);
      if (!answer.deploySkipped) return;
      if (this.needsRelease) {
        throw new Error(
          t`Published, but no deployable UI or process component was found. Check tovane.config.ts.`,
        );
      }
      await untilNews(() => data.publishedCommitHash === commitHash);
    });
  }

  /** Releases the commit of an earlier release, or one that is published already. */
  deployAgain(fromJobId?: string, publishedCommitHash?: string): Promise<void> {
    const { appId, runtime } = this.app;
    const deploy = async (signal: AbortSignal) => {
      const source = { fromJobId, publishedCommitHash };
      const jobId = await new AppsApi(runtime.api.rpc).deploy(appId, source, signal);
      if (!jobId) throw new Error(t`Deploy could not be queued`);
      runInAction(() => {
        this.promisedJobId = jobId;
      });
    };
    return this.app.carryOut("Deploy app", () => this.ask(deploy));
  }

  openLog(jobId: string) {
    const job = this.app.releases.jobs.find(({ id }) => id === jobId);
    const log = {
      logSourceId: `deploy:${jobId}`,
      runId: jobId,
      deployJobId: jobId,
      follow: false,
      startedAt: job?.createdAt ?? undefined,
    };
    void this.app.carryOut("Open output", async () => this.app.openLog(log));
  }

  private async ask(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (this.isPublishing) return;
    runInAction(() => {
      this.isAsking = true;
      this.publishFailure = null;
    });
    try {
      await work(AbortSignal.timeout(publishTimeoutMs));
    } catch (error) {
      const text = publishErrorText(error);
      this.app.runtime.toast.error(text);
      runInAction(() => {
        this.publishFailure = { text, jobId: this.app.releases.newest?.id };
      });
    }
    runInAction(() => {
      this.isAsking = false;
    });
  }

  @computed private get openJob(): { id: string; status: string | null } | null {
    const { jobs, open } = this.app.releases;
    const id = this.promisedJobId;
    if (open || !id || jobs.some((job) => job.id === id)) return open;
    return { id, status: null };
  }

  private get canPublish(): boolean {
    const { id, isRunning } = this.bar?.action ?? {};
    return (id === "publish" || id === "retry-publish") && !isRunning;
  }

  private tellFailure(jobId: string | undefined) {
    const { releases, runtime } = this.app;
    if (releases.jobs.find(({ id }) => id === jobId)?.status !== "failed") return;
    runtime.toast.error(t`Publish failed. Open the deploy log for details.`);
  }
}

async function untilNews(isThere: () => boolean): Promise<void> {
  await when(isThere, { timeout: newsTimeoutMs }).catch(() => {});
}

function publishErrorText(error: unknown): string {
  const text = failureText(error);
  const hasTimedOut = toError(error).name === "TimeoutError" || /timed out/i.test(text);
  return hasTimedOut ? t`Publish timed out. The deploy runner did not respond in time.` : text;
}
