import { action, observable } from "mobx";

/** The threads that the user has ticked, to act on all of them. */
export class ThreadSelection {
  readonly selectedIds = observable.set<string>();

  get isSelecting(): boolean {
    return this.selectedIds.size > 0;
  }

  @action toggleSelect(threadId: string) {
    if (!this.selectedIds.delete(threadId)) this.selectedIds.add(threadId);
  }

  @action clearSelection() {
    this.selectedIds.clear();
  }
}
