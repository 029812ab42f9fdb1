import { t } from "@lingui/core/macro";
import { when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { ComposerInput } from "../../conversation/composer/composer-input.ts";
import { trimMessage } from "../../conversation/composer/trim-message.ts";
import { ThreadDrafts } from "../../conversation/thread/tab/thread-drafts.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { NewTabStore } from "./new-tab-store.ts";

/** The user id under which texts and files are kept while nobody is signed in. */
const nobody = "";

/** What is written into the chat column before a space is open. It goes to whoever signs in next. */
export class VisitorDraft {
  readonly input = new ComposerInput();

  /** Only this page knows that the text was sent, so no other window or later start sends it too. */
  private pendingAction: { message: string; fileIds: string[] } | null = null;
  private stopKeeping: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  /** Takes up what an earlier page has left, and keeps the box from then on. */
  keep() {
    if (!this.runtime.hasSignedOutShell) return;
    this.stopKeeping ??= this.drafts.followInput("new", this.input, nobody);
  }

  close() {
    this.stopKeeping?.();
    this.stopKeeping = null;
  }

  /** Notes a message that was sent too early. It stays in the box. */
  hold(message: string) {
    this.pendingAction = { message, fileIds: this.input.pendingFiles.map(({ id }) => id) };
  }

  /**
   * Moves everything into the draft of the space that has opened, and sends a held message as soon
   * as the assistant is known. When that wait is ended, the message stays a draft.
   */
  handOver(openDraft: () => NewTabStore): Disposer | null {
    const { input, pendingAction, runtime } = this;
    // What was changed or deleted after it was sent is no longer meant.
    const isMeant = pendingAction?.message === trimMessage(input.submitText);
    this.pendingAction = null;
    this.keep();
    // Or emptying the box would delete its files, which are the user's by then.
    this.close();
    if (!input.hasContent) return null;
    const target = openDraft();
    target.takeOver(input);
    void this.moveKeptFiles(target.input);
    input.reset();
    this.drafts.clear();
    if (!isMeant) return null;

    const { message, fileIds } = pendingAction;
    const handedOver = trimMessage(target.input.submitText);
    return when(
      () => Boolean(runtime.agents.spaceAssistant),
      () => {
        const draft = openDraft();
        if (trimMessage(draft.input.submitText) === handedOver)
          void draft.createThread(message, fileIds);
      },
    );
  }

  private get drafts(): ThreadDrafts {
    return new ThreadDrafts(this.runtime, nobody);
  }

  /** A file of an earlier page has no URL, and its bytes lie where the user's uploads do not look. */
  private async moveKeptFiles(target: ComposerInput) {
    const { files } = this.runtime;
    const kept = this.input.pendingFiles.filter(({ uri, status }) => !uri && status === "ready");
    const moves = kept.map(async ({ id }) => {
      target.updateFile(id, { status: "pending" });
      const uri = await files.loadLocalFile(id, nobody);
      if (uri) return target.updateFile(id, { status: "ready", uri });
      const errorMessage = t`This file is no longer on this device.`;
      target.updateFile(id, { status: "error", errorMessage });
    });
    await Promise.all(moves);
    await files.forgetUnsent(nobody);
  }
}
