import { reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { ThreadComposer } from "../../composer/thread-composer.ts";
import type { Draft, DraftBoxes } from "./draft-boxes.ts";

/** The changed text of a sent message. */
export interface EditDraft extends Draft {
  modelId: string;
  /** The page that has it is still in the middle of it, or has ended there. */
  isOpen: boolean;
}

/** The edits of a user's messages that were begun and neither sent nor given up. */
export class EditDrafts {
  /** By thread and message id. */
  private readonly entries: UnsentEntries<EditDraft>;

  constructor(
    { unsent }: AppRuntime,
    userId: string,
    private readonly boxes: DraftBoxes,
  ) {
    this.entries = unsent.entriesOf(userId, "edits");
  }

  /** Opens the edit at which the last page ended, and keeps each one from then on. */
  follow(threadId: string, composer: ThreadComposer, isKept: () => boolean): Disposer {
    const idOf = (messageId: string) => `${threadId}:${messageId}`;
    const messageOf = (id: string) => id.slice(threadId.length + 1);
    const load = (id: string) => {
      const draft = this.entries.get(id);
      const files = draft && this.boxes.attachmentsOf(draft);
      composer.edits.keep(
        messageOf(id),
        draft && { text: draft.text, files, selectedModelId: draft.modelId },
      );
    };
    const reopen = (id: string) => {
      load(id);
      if (this.entries.get(id)?.isOpen) composer.startEditMessage(messageOf(id), "");
    };
    for (const id of this.idsOf(threadId)) reopen(id);
    const stopLoading = this.entries.onChange((id, { kind }) => {
      const isOurs = id.startsWith(idOf("")) && !composer.hasEditInput(messageOf(id));
      if (!isOurs || !isKept()) return;
      // After the browser has died, what it had open is found a moment later.
      if (kind === "lost" && !composer.isAnyEditing) reopen(id);
      else load(id);
    });

    let stopKeeping: Disposer | undefined;
    const stopFollowing = reaction(
      () => [...composer.editInputs][0],
      (open, previous) => {
        stopKeeping?.();
        if (previous) this.close(idOf(previous[0]), composer.edits.hasKept(previous[0]));
        if (!open) return;
        const [messageId, input] = open;
        const current = () =>
          isKept() && composer.edits.isChanged(messageId) ? this.draftOf(input) : undefined;
        stopKeeping = this.boxes.share(this.entries, idOf(messageId), input, current);
        if (this.entries.get(idOf(messageId)))
          this.entries.put(idOf(messageId), this.draftOf(input));
      },
      { fireImmediately: true },
    );
    return () => {
      stopLoading();
      stopFollowing();
      stopKeeping?.();
    };
  }

  put(threadId: string, messageId: string, draft: EditDraft) {
    this.entries.put(`${threadId}:${messageId}`, draft);
  }

  move(threadId: string, messageId: string, newMessageId: string) {
    const id = `${threadId}:${messageId}`;
    const draft = this.entries.get(id);
    if (!draft) return;
    this.put(threadId, newMessageId, draft);
    this.entries.remove(id);
  }

  /** Answers them by message id. */
  takeOut(threadId: string): ReadonlyMap<string, EditDraft> {
    const edits = new Map<string, EditDraft>();
    for (const id of this.idsOf(threadId)) {
      const draft = this.entries.get(id);
      if (draft) edits.set(id.slice(threadId.length + 1), draft);
      this.entries.remove(id);
    }
    return edits;
  }

  clear() {
    this.entries.clear();
  }

  private idsOf(threadId: string): string[] {
    return this.entries.ids().filter((id) => id.startsWith(`${threadId}:`));
  }

  private draftOf(input: ComposerInput): EditDraft {
    return { ...this.boxes.draftOf(input), modelId: input.modelId, isOpen: true };
  }

  private close(id: string, isKept: boolean) {
    const draft = this.entries.get(id);
    if (!draft) return;
    if (isKept) return this.entries.put(id, { ...draft, isOpen: false });
    this.entries.remove(id);
    this.boxes.releaseFiles(draft);
  }
}
