import { action, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../stores/disposers.ts";
import type { UnsentKind } from "./unsent-store.ts";

/**
 * A text that is written for one thing, such as a repository's next commit. It stays there until it has been sent,
 * whatever closes the dialog or the page before. All windows write the same one.
 */
export class KeptText {
  @observable accessor text = "";

  private id: string | null = null;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly kind: UnsentKind,
  ) {}

  /** Goes on with what was written for this thing. */
  open(id: string) {
    this.close();
    this.id = id;
    const { entries } = this;
    const show = action(() => {
      this.text = entries.get(id)?.message ?? "";
    });
    show();
    this.disposers.add(
      entries.onChange((changedId, { kind }) => {
        if (changedId === id && kind === "followed") show();
      }),
      entries.onFound(id, (older) => {
        if (older) this.set(`${older.message}\n\n${this.text}`);
        else show();
      }),
    );
  }

  @action close() {
    this.disposers.dispose();
    this.id = null;
    this.text = "";
  }

  @action set(text: string) {
    this.text = text;
    if (!this.id) return;
    if (text) this.entries.put(this.id, { message: text });
    else this.entries.remove(this.id);
  }

  /** The next one may have been begun meanwhile. */
  onSent(id: string, text: string) {
    if (this.entries.get(id)?.message !== text) return;
    if (id === this.id) this.set("");
    else this.entries.remove(id);
  }

  private get entries() {
    const { session, unsent } = this.runtime;
    return unsent.entriesOf<{ message: string }>(`${session.user?.id}`, this.kind);
  }
}
