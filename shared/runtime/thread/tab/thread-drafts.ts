import { action, compareStructural, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ComposerAttachment, ComposerInput } from "../../composer/composer-input.ts";
import type { ThreadComposer } from "../../composer/thread-composer.ts";
import type { Disposer } from "../../disposers.ts";
import type { PendingFile, UploadResult } from "../../files/thread-files.ts";
import type { UnsentEntries } from "../../unsent/unsent-entries.ts";
import type { ThreadTab } from "./thread-tab.ts";

/** The bytes of one that is not uploaded lie among the files that the page keeps, under its id. */
type DraftFile = Omit<PendingFile, "status" | "uri" | "previewUrl" | "file"> & {
  uploadResult?: UploadResult;
};

interface Content {
  text: string;
  files: DraftFile[];
}

interface Draft extends Content {
  edit?: Content & { messageId: string; modelId: string };
}

/**
 * What a user has typed or attached and not sent, by thread: in the text box, and in an open edit. It
 * outlasts the tab, a reload, and a change of space or account.
 */
export class ThreadDrafts {
  private readonly entries: UnsentEntries<Draft>;
  /** The writes of attached files' bytes, by attachment id. */
  private readonly keeping = new Map<string, Promise<unknown>>();

  constructor(
    private readonly runtime: AppRuntime,
    userId = `${runtime.session.user?.id}`,
  ) {
    this.entries = runtime.unsent.entriesOf(userId, "drafts");
  }

  /** Puts the draft into the tab's composer, and keeps what that holds from then on. */
  follow(tab: ThreadTab, composer: ThreadComposer): Disposer {
    const { threadId } = tab;
    const stored = this.entries.get(threadId);
    if (stored) this.restore(stored, composer);
    this.runtime.audio.redirectDictations(threadId, composer.input);
    const stopKeeping = this.keep(
      threadId,
      () => (tab.isIncognitoThread ? undefined : this.draftOf(composer)),
      () => [composer.input, ...composer.editInputs.values()],
    );
    const stopListening = this.entries.onChange(threadId, (recovered) => {
      if (recovered) this.restoreBeside(recovered, composer.input);
      else this.restore(this.entries.get(threadId) ?? { text: "", files: [] }, composer);
    });
    return () => {
      stopListening();
      stopKeeping();
      if (!tab.isIncognitoThread) this.takeDictations(threadId, threadId);
    };
  }

  /** The same for the box of a conversation that has not begun. What it is prefilled with follows the draft. */
  followInput(name: string, input: ComposerInput, ownerId: string): Disposer {
    const stored = this.entries.get(name);
    if (stored) this.restoreBeside(stored, input);
    const stopKeeping = this.keep(
      name,
      () => (input.hasContent ? this.contentOf(input) : undefined),
      () => [input],
    );
    const stopListening = this.entries.onChange(name, (recovered) => {
      if (!recovered) input.reset();
      const draft = recovered ?? this.entries.get(name);
      if (draft) this.restoreBeside(draft, input);
    });
    return () => {
      stopListening();
      stopKeeping();
      this.takeDictations(ownerId, name);
    };
  }

  /** For what a box gets in the action that opens it: `followInput` hears only of later changes. */
  storeInput(name: string, input: ComposerInput) {
    this.put(name, this.contentOf(input));
    this.keepFiles([input]);
  }

  threadIds(): string[] {
    return this.entries.ids();
  }

  remove(threadId: string) {
    this.releaseFiles(this.entries.get(threadId));
    this.put(threadId, undefined);
  }

  /** For a box that has moved elsewhere with its files. What another window has written since stays. */
  forgetInput(name: string, { submitText, pendingFiles }: ComposerInput) {
    const stored = this.entries.get(name);
    const hasFiles = filesOf(stored).every(({ id }) => pendingFiles.some((own) => own.id === id));
    if (hasFiles && submitText.startsWith(stored?.text ?? "")) this.put(name, undefined);
  }

  clear() {
    this.entries.clear();
  }

  private keep(name: string, current: () => Draft | undefined, inputs: () => ComposerInput[]) {
    return reaction(
      current,
      (draft, previous) => {
        // An emptied box does not take along what another window has written since.
        const isOwn = () => JSON.stringify(this.entries.get(name)) === JSON.stringify(previous);
        if (draft || isOwn()) this.put(name, draft);
        if (draft) this.keepFiles(inputs());
        this.releaseFiles(previous, draft);
      },
      { equals: compareStructural },
    );
  }

  /** What is still being dictated for a box that has closed joins its stored draft. */
  private takeDictations(ownerId: string, name: string) {
    const draft = () => this.entries.get(name) ?? { text: "", files: [] };
    this.runtime.audio.redirectDictations(ownerId, {
      get text() {
        return draft().text;
      },
      setText: (text) => this.put(name, { ...draft(), text }),
    });
  }

  private draftOf({ input, editInputs }: ThreadComposer): Draft | undefined {
    const [messageId, edited] = [...editInputs].find(([, { hasContent }]) => hasContent) ?? [];
    if (!messageId || !edited) return input.hasContent ? this.contentOf(input) : undefined;
    const edit = { ...this.contentOf(edited), messageId, modelId: edited.modelId };
    return { ...this.contentOf(input), edit };
  }

  private contentOf({ submitText, pendingFiles }: ComposerInput): Content {
    // A picture that is not prepared, or could not be, has no bytes to keep.
    const prepared = pendingFiles.filter(({ uri, status }) => uri || status === "ready");
    const files = prepared.map(({ id, name, mimeType, fileType, width, height }) => {
      const upload = this.runtime.files.getUpload(id);
      const uploadResult = upload?.status === "ready" ? upload.result : undefined;
      return { id, name, mimeType, fileType, width, height, uploadResult };
    });
    return { text: submitText, files };
  }

  @action private restore({ text, files, edit }: Draft, composer: ThreadComposer) {
    composer.input.setup({ text, files: this.attachmentsOf(files) });
    if (!edit) return;
    composer.startEditMessage(edit.messageId, edit.text);
    composer.getEditInput(edit.messageId)?.setup({
      text: edit.text,
      files: this.attachmentsOf(edit.files),
      selectedModelId: edit.modelId,
    });
  }

  private restoreBeside({ text, files }: Content, input: ComposerInput) {
    input.restore(text, this.attachmentsOf(files), null);
  }

  /** They need no URL: an upload looks for the kept bytes first. */
  private attachmentsOf(files: DraftFile[] = []): ComposerAttachment[] {
    return files.map(({ uploadResult, ...file }) => {
      if (uploadResult) this.runtime.files.registerResult(file.id, uploadResult);
      return { ...file, previewUrl: uploadResult?.path, status: "ready", progress: 100 };
    });
  }

  private keepFiles(inputs: ComposerInput[]) {
    const attached = inputs.flatMap(({ pendingFiles }) => pendingFiles);
    for (const { id, uri } of attached) {
      if (!uri || this.keeping.has(id)) continue;
      this.keeping.set(id, this.runtime.files.keepLocalFile(id, uri));
    }
  }

  /** A file that has left with its message is the send service's to delete. */
  private releaseFiles(previous: Draft | undefined, draft?: Draft) {
    const { files, send } = this.runtime;
    const isInUse = (id: string) =>
      filesOf(draft).some((file) => file.id === id) ||
      [...send.pendingSends.values()].some((sent) => sent.files.some((file) => file.id === id));
    for (const { id } of filesOf(previous).filter((file) => !isInUse(file.id))) {
      void Promise.resolve(this.keeping.get(id)).then(() => files.deleteLocalFiles(id));
      this.keeping.delete(id);
    }
  }

  private put(name: string, draft: Draft | undefined) {
    if (draft) this.entries.put(name, draft);
    else this.entries.remove(name);
  }
}

function filesOf(draft: Draft | undefined): DraftFile[] {
  return [...(draft?.files ?? []), ...(draft?.edit?.files ?? [])];
}
