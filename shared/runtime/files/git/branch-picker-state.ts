import { action, computed, observable, observableRef } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import type { GitCommit } from "./commit-dialog-props.ts";

export interface GitBranch {
  name: string;
  current: boolean;
}

/** What a switch to another branch could leave behind. */
export interface SwitchQuestion {
  itemId: string;
  branch: string;
  /** There are uncommitted ones. */
  hasChanges: boolean;
  /** The commits that no branch has, the newest first. */
  looseCommits: readonly GitCommit[];
}

/** The branches of one repository, to switch to. The commit dialog and the branch picker both show it. */
export class BranchPickerState {
  /** The repository's item in the drive. */
  @observable accessor itemId: string | null = null;
  @observableRef accessor branches: readonly GitBranch[] = [];
  @observable accessor loading = false;
  /** The branch that a running switch leads to. */
  @observable accessor switching: string | null = null;
  @observable accessor error: string | null = null;
  @observable accessor filter = "";
  /** The highlighted one of `shownBranches`. */
  @observable accessor selectedIdx = 0;
  /** A switch that waits for the user. */
  @observableRef accessor switchConfirm: SwitchQuestion | null = null;

  /** The branches that match the filter. */
  @computed get shownBranches(): readonly GitBranch[] {
    const wanted = foldLetters(this.filter.trim());
    return this.branches.filter(({ name }) => foldLetters(name).includes(wanted));
  }

  /** Of another repository nothing is known yet. */
  @action open(itemId: string) {
    if (this.itemId === itemId) return;
    this.close();
    this.itemId = itemId;
  }

  @action close() {
    this.itemId = null;
    this.branches = [];
    this.loading = false;
    this.switching = null;
    this.error = null;
    this.switchConfirm = null;
    this.setFilter("");
  }

  @action setFilter(filter: string) {
    this.filter = filter;
    this.selectedIdx = 0;
  }

  /** Stays within the branches that are shown. */
  @action setSelectedIdx(index: number) {
    this.selectedIdx = Math.max(0, Math.min(index, this.shownBranches.length - 1));
  }
}
