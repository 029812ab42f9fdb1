import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { BranchPickerState } from "./branch-picker-state.ts";
import { CommitDialogState } from "./commit-dialog-state.ts";

/** The repositories of the drive. */
export class GitStore {
  /** The repository whose commit dialog is open. */
  @observable accessor commitModalItemId: string | null = null;
  readonly commit: CommitDialogState;
  readonly branches = new BranchPickerState();

  /** Repositories with a change under way. */
  private readonly gitOpIds = observable.set<string>();

  constructor(runtime: AppRuntime) {
    this.commit = new CommitDialogState(runtime, this);
  }

  close() {
    this.closeCommitModal();
  }

  isGitOp(itemId: string): boolean {
    return this.gitOpIds.has(itemId);
  }

  @action openCommitModal(itemId: string) {
    this.commit.reset(itemId);
    this.commitModalItemId = itemId;
  }

  @action closeCommitModal() {
    this.commitModalItemId = null;
    this.branches.close();
  }
}
