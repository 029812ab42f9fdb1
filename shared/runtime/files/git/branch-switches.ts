import { t } from "@lingui/core/macro";
import { action, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { GitApi } from "../../ground/api/git-api.ts";
import { switchFailureText } from "./git-failures.ts";
import type { GitStore } from "./git-store.ts";

/** Switches repositories to other branches, and asks first where work could be left behind. */
export class BranchSwitches {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: GitApi,
    private readonly git: GitStore,
  ) {}

  async switchTo(itemId: string, branch: string): Promise<void> {
    const { branches, client } = this.git;
    const row = this.git.rowOf(itemId);
    if (branches.switching) return;
    if (row?.branch === branch) return branches.close();
    const hasChanges = Number(row?.uncommitted_count) > 0;
    runInAction(() => {
      branches.switching = branch;
      branches.error = null;
    });
    // The row may not know yet that no branch is checked out.
    const looseCommits = await client.looseCommits(itemId).catch(() => null);
    if (!looseCommits) return this.tellFailure(itemId, t`Failed to switch branch`);
    if (!hasChanges && looseCommits.length === 0) return this.perform(itemId, branch);
    runInAction(() => {
      branches.switchConfirm = { itemId, branch, hasChanges, looseCommits };
    });
  }

  /** What is checked out now may get a branch of its own before. */
  async confirm(newBranch?: string): Promise<void> {
    const { switchConfirm } = this.git.branches;
    runInAction(() => {
      this.git.branches.switchConfirm = null;
    });
    if (switchConfirm) await this.perform(switchConfirm.itemId, switchConfirm.branch, newBranch);
  }

  @action cancel() {
    this.git.branches.switchConfirm = null;
    this.git.branches.switching = null;
  }

  private async perform(itemId: string, branch: string, newBranch?: string): Promise<void> {
    const { drive } = this.runtime;
    const { branches, changes } = this.git;
    runInAction(() => {
      branches.switching = branch;
      branches.error = null;
    });
    const onFailure = (reason: string) => this.tellFailure(itemId, switchFailureText(reason));
    await changes.run(itemId, onFailure, async (spaceId) => {
      await this.api.gitSwitchBranch(spaceId, itemId, branch, newBranch);
      if (this.isShown(itemId)) branches.close();
      drive.tree?.collapseDirectories(itemId);
      await drive.cache.fs.invalidateContainer(itemId);
    });
  }

  /** Whoever has closed the list, or opened that of another repository, still learns of it. */
  @action private tellFailure(itemId: string, text: string) {
    if (!this.isShown(itemId)) return void this.runtime.toast.error(text);
    this.git.branches.switching = null;
    this.git.branches.error = text;
  }

  private isShown(itemId: string): boolean {
    return this.git.branches.itemId === itemId;
  }
}
