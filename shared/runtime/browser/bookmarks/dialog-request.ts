import { action, observable } from "mobx";

/** Something that a dialog shall ask the user about a bookmark, until it is saved or cancelled. */
export class DialogRequest {
  /** Of the bookmark. */
  @observable accessor id: string | null = null;
  @observable accessor isBusy = false;

  @action begin(id: string) {
    this.id = id;
  }

  @action cancel() {
    if (!this.isBusy) this.id = null;
  }

  /** A request whose saving has failed stays. */
  async save(write: () => Promise<unknown>): Promise<void> {
    if (this.isBusy) return;
    this.setBusy(true);
    try {
      await write();
    } catch (error) {
      this.setBusy(false);
      throw error;
    }
    this.setBusy(false);
    this.cancel();
  }

  @action private setBusy(isBusy: boolean) {
    this.isBusy = isBusy;
  }
}
