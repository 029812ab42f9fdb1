import { t } from "@lingui/core/macro";
import { action, observable, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { ToastAction } from "../../ground/toasts/toast-store.ts";
import type { SyncMode } from "./commit-dialog-props.ts";
import type { GitStore } from "./git-store.ts";

/** A failure has to be read, and what a toast offers to be reached. */
const toastMs = 8000;

type Change = [
  /** The failure in a few words, or who else tells the user. */
  onFailure: string | ((reason: string) => void),
  work: (spaceId: string) => Promise<unknown>,
];

/** Has the service change repositories, and tells where the user looks what has come of it. */
export class RepositoryChanges {
  /** How many changes of each repository are under way. */
  private readonly running = observable.map<string, number>();
  /** What of the remote is under way in each. */
  readonly syncing = observable.map<string, SyncMode>();
  /** The last toast of each repository. What it offers no longer fits after the next change. */
  private readonly toasts = new Map<string, string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly git: GitStore,
  ) {}

  isRunning(itemId: string): boolean {
    return this.running.has(itemId);
  }

  /** Never fails. */
  async run(itemId: string, ...[onFailure, work]: Change): Promise<void> {
    const { currentSpaceId } = this.runtime.space;
    if (!currentSpaceId) return;
    const { client, commit } = this.git;
    const count = action((by: number) => {
      const rest = (this.running.get(itemId) ?? 0) + by;
      if (rest > 0) this.running.set(itemId, rest);
      else this.running.delete(itemId);
    });
    count(1);
    commit.dropOutcome(itemId);
    this.runtime.toast.dismiss(this.toasts.get(itemId) ?? "");
    try {
      await work(currentSpaceId);
    } catch (error) {
      const reason = failureText(error);
      if (typeof onFailure === "string") this.tellFailure(itemId, onFailure, reason);
      else onFailure(reason);
    }
    await client.distrust(itemId).catch(() => {});
    count(-1);
    this.git.refresh(itemId);
  }

  /** The same with the remote. */
  async sync(mode: SyncMode, itemId: string, ...change: Change): Promise<void> {
    runInAction(() => this.syncing.set(itemId, mode));
    await this.run(itemId, ...change);
    runInAction(() => this.syncing.delete(itemId));
  }

  /** In the commit dialog, or else in a toast, which also offers what the user may want next. */
  @action tell(itemId: string, text: string, next?: ToastAction) {
    const { commit, commitModalItemId } = this.git;
    if (commitModalItemId === itemId) commit.outcome = { text, hasFailed: false };
    else {
      const toast = this.runtime.toast.custom({
        message: text,
        description: this.nameOf(itemId),
        type: next ? "info" : "success",
        duration: next && toastMs,
        actions: next && [next],
      });
      this.toasts.set(itemId, toast);
    }
  }

  @action tellFailure(itemId: string, text: string, reason: string) {
    const { commit, commitModalItemId } = this.git;
    if (commitModalItemId === itemId) {
      commit.outcome = { text, hasFailed: true };
      commit.error = reason;
    } else {
      const toast = { message: text, description: reason, duration: toastMs };
      this.runtime.toast.custom({ ...toast, type: "error" });
    }
  }

  private nameOf(itemId: string): string {
    return this.runtime.drive.data.driveItemNameMap.get(itemId) || t`this repo`;
  }
}
