import { action, compareStructural, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { PendingFile, UploadResult } from "../../../files/thread-files.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import type { ComposerAttachment, ComposerInput } from "../../composer/composer-input.ts";
import { SharedDraft } from "./shared-draft.ts";

/** The bytes of one that is not uploaded lie among the files that the page keeps, under its id. */
type DraftFile = Omit<PendingFile, "status" | "uri" | "previewUrl" | "file"> & {
  uploadResult?: UploadResult;
};

/** What a text box holds, as it is stored. */
export interface Draft {
  text: string;
  files: DraftFile[];
}

/** A picture that is not prepared, or could not be, has no bytes to keep. */
const isPrepared = ({ uri, status }: ComposerAttachment) => Boolean(uri) || status === "ready";

/** Keeps text boxes and their stored drafts the same. No two boxes of one instance have the same draft. */
export class DraftBoxes {
  /** The writes of attached files' bytes, by attachment id. */
  private readonly keeping = new Map<string, Promise<unknown>>();

  constructor(private readonly runtime: AppRuntime) {}

  /**
   * Stores what a box holds, and has it show what was lost with the browser.
   *
   * @param current what is to be stored.
   */
  keep<Stored extends Draft>(
    entries: UnsentEntries<Stored>,
    id: string,
    input: ComposerInput,
    current: () => Stored | undefined,
    shared?: SharedDraft,
  ): Disposer {
    const write = (draft: Stored | undefined, previous: Stored | undefined) => {
      const stored = entries.get(id);
      // It came from another box, whose window also takes care of the files.
      if (isSame(stored, draft)) return shared?.hold();
      const store = () => {
        if (draft) entries.put(id, draft, shared?.heldId);
        else entries.remove(id, shared?.heldId);
      };
      // An emptied box does not take along what another window has written since.
      const isOurs = draft !== undefined || isSame(stored, previous);
      if (shared) shared.write(isOurs ? store : undefined);
      else if (isOurs) store();
      if (draft) this.keepFiles(input);
      this.releaseFiles(previous, draft);
    };
    // The box of a new conversation may open with a text, or get one in the same action.
    const fireImmediately = !shared;
    const stopKeeping = reaction(current, write, { equals: compareStructural, fireImmediately });
    const stopListening = entries.onFound(id, (besideNewer) => {
      if (besideNewer) this.putBeside(besideNewer, input);
      else this.show(entries.get(id), input);
    });
    return () => {
      stopListening();
      stopKeeping();
    };
  }

  /** The same for one of several boxes that show one draft, in this window and in others. */
  share<Stored extends Draft>(
    entries: UnsentEntries<Stored>,
    id: string,
    input: ComposerInput,
    current: () => Stored | undefined,
  ): Disposer {
    const shared = new SharedDraft(entries, id, {
      isEmpty: () => !current(),
      show: () => this.show(entries.get(id), input),
      join: () => {
        const [stored, own] = [entries.get(id), current()];
        if (stored) this.show(own ? joined(stored, own) : stored, input);
        const both = current();
        if (both) entries.put(id, both);
      },
    });
    const stopKeeping = this.keep(entries, id, input, current, shared);
    const stopFollowing = shared.follow(this.runtime.unsent);
    return () => {
      stopFollowing();
      stopKeeping();
    };
  }

  draftOf({ submitText, pendingFiles }: ComposerInput): Draft {
    const files = pendingFiles.filter(isPrepared);
    return {
      text: submitText,
      files: files.map(({ id, name, mimeType, fileType, width, height }) => {
        const upload = this.runtime.files.getUpload(id);
        const uploadResult = upload?.status === "ready" ? upload.result : undefined;
        return { id, name, mimeType, fileType, width, height, uploadResult };
      }),
    };
  }

  /** They need no URL: an upload looks for the kept bytes first. */
  attachmentsOf({ files = [] }: Draft): ComposerAttachment[] {
    return files.map(({ uploadResult, ...file }) => {
      if (uploadResult) this.runtime.files.registerResult(file.id, uploadResult);
      return { ...file, previewUrl: uploadResult?.path, status: "ready", progress: 100 };
    });
  }

  /** In front of what the box holds. */
  putBeside(draft: Draft, input: ComposerInput) {
    input.restore(draft.text, this.attachmentsOf(draft), input.editTargetMessageId);
  }

  /** For a draft that no box shows yet. */
  attachText(name: string, text: string): DraftFile {
    const [id, mimeType] = [crypto.randomUUID(), "text/plain"];
    const file = new Blob([text], { type: mimeType });
    this.keeping.set(id, this.runtime.files.keepLocalFile(id, file));
    return { id, name, mimeType, fileType: "text" };
  }

  keepFiles({ pendingFiles }: ComposerInput) {
    for (const { id, uri, file } of pendingFiles) {
      if (!uri || this.keeping.has(id)) continue;
      this.keeping.set(id, this.runtime.files.keepLocalFile(id, file ?? uri));
    }
  }

  /** A file that has left with its message is the send service's to delete. */
  releaseFiles(previous: Draft | undefined, draft?: Draft) {
    const { files, send } = this.runtime;
    const isInUse = (id: string) =>
      draft?.files.some((file) => file.id === id) ||
      [...send.pendingSends.values()].some((sent) => sent.files.some((file) => file.id === id));
    for (const { id } of previous?.files ?? []) {
      if (isInUse(id)) continue;
      void Promise.resolve(this.keeping.get(id)).then(() => files.deleteLocalFiles(id));
      this.keeping.delete(id);
    }
  }

  /** What is the same stays as it is, for somebody may be writing in the box. */
  @action private show(draft: Draft | undefined, input: ComposerInput) {
    const { text, files } = draft ?? { text: "", files: [] };
    if (text !== input.submitText) input.setText(text);
    const own = input.pendingFiles;
    for (const file of own.filter(isPrepared)) {
      if (!files.some(({ id }) => id === file.id)) input.removeFile(file.id);
    }
    // Also of those that are shown already: without their uploads the box would hold another draft.
    for (const file of this.attachmentsOf({ text, files })) {
      if (!own.some(({ id }) => id === file.id)) input.addFile(file);
    }
  }
}

/** A text that goes on with the other is both. */
function joined(one: Draft, other: Draft): Draft {
  const texts = one.text.startsWith(other.text) ? [one.text] : [one.text, other.text];
  const added = other.files.filter((file) => !one.files.some(({ id }) => id === file.id));
  return {
    text: other.text.startsWith(one.text) ? other.text : texts.join("\n\n"),
    files: [...one.files, ...added],
  };
}

/** As they are stored, that is without fields that have no value. */
function isSame(one: Draft | undefined, other: Draft | undefined): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
