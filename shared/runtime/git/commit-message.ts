import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../disposers.ts";

/**
 * The message of the next commit. It stays with its repository until it is committed, whatever closes the dialog
 * or the page before. All windows write the same one.
 */
export class CommitMessage {
  @observable accessor text = "";

  private itemId: string | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  /** Goes on with what was written for this repository. */
  open(itemId: string) {
    this.close();
    this.itemId = itemId;
    const { entries } = this;
    const show = action(() => {
      this.text = entries.get(itemId)?.message ?? "";
    });
    show();
    this.disposers.add(
      entries.onChange((id, { kind }) => {
        if (id === itemId && kind === "followed") show();
      }),
      entries.onFound(itemId, (older) => {
        if (older) this.set(`${older.message}\n\n${this.text}`);
        else show();
      }),
    );
  }

  close() {
    this.disposers.dispose();
    this.itemId = null;
  }

  @action set(text: string) {
    this.text = text;
    if (!this.itemId) return;
    if (text) this.entries.put(this.itemId, { message: text });
    else this.entries.remove(this.itemId);
  }

  /** The next one may have been begun while git was at work. */
  onCommitted(itemId: string, text: string) {
    if (this.entries.get(itemId)?.message !== text) return;
    if (itemId === this.itemId) this.set("");
    else this.entries.remove(itemId);
  }

  private get entries() {
    const { session, unsent } = this.runtime;
    return unsent.entriesOf<{ message: string }>(`${session.user?.id}`, "commits");
  }
}
