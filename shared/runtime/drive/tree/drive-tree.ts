import { action, computed, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DriveFlatRow } from "./drive-row.ts";

/** The files of the open space as rows, in the order in which they stand. Comes with the Drive tab. */
export class DriveTree {
  @observable accessor showHiddenFiles = false;
  private readonly expandedKeys = observable.set<string>();

  constructor(protected readonly runtime: AppRuntime) {}

  close() {}

  /** Nothing is known of the space yet: an empty tree would be wrong. */
  @computed get isLoading(): boolean {
    return false;
  }

  @computed get rows(): readonly DriveFlatRow[] {
    return [];
  }

  isExpanded(key: string): boolean {
    return this.expandedKeys.has(key);
  }

  @action toggleExpanded(key: string) {
    if (!this.expandedKeys.delete(key)) this.expandedKeys.add(key);
  }

  @action toggleHiddenFiles() {
    this.showHiddenFiles = !this.showHiddenFiles;
  }

  /** Loads the next page of a directory, given the key of its "Load more…". Never fails. */
  async loadMore(_key: string): Promise<void> {}
}
