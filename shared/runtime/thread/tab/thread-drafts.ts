import { reaction } from "mobx";
import { attempt } from "../../../attempt.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../disposers.ts";
import { readJson } from "../../storage/read-json.ts";
import type { ThreadTab } from "./thread-tab.ts";

/** What a user has typed and not sent, by thread. It outlasts the tab, a change of space and a reload. */
export class ThreadDrafts {
  private readonly key: string;

  constructor(private readonly runtime: AppRuntime) {
    this.key = `thread-drafts:${runtime.session.user?.id}`;
  }

  /** Puts the draft into the tab's text box, and keeps what stands there from then on. */
  follow(tab: ThreadTab): Disposer {
    const input = tab.content?.composer.input;
    const draft = this.read()[tab.threadId];
    if (typeof draft === "string") input?.setText(draft);
    return reaction(
      () => (tab.isIncognitoThread ? "" : (input?.submitText ?? "")),
      (text) => this.put(tab.threadId, text),
    );
  }

  remove(threadId: string) {
    this.put(threadId, "");
  }

  clear() {
    this.runtime.storage.remove(this.key);
  }

  /** Reads them anew each time: other windows keep theirs in the same place. */
  private put(threadId: string, text: string) {
    const drafts = { ...this.read(), [threadId]: text || undefined };
    attempt(() => this.runtime.storage.set(this.key, JSON.stringify(drafts)));
  }

  private read(): Record<string, unknown> {
    return readJson(this.runtime.storage, this.key) ?? {};
  }
}
