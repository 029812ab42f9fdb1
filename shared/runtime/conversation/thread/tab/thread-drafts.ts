import type { AppRuntime } from "../../../app-runtime.ts";
import type { UnsavedLines } from "../../../files/open-file/tab/unsaved-lines.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { ThreadComposer } from "../../composer/thread-composer.ts";
import { type Draft, DraftBoxes } from "./draft-boxes.ts";
import { type EditDraft, EditDrafts } from "./edit-drafts.ts";
import type { ThreadTab } from "./thread-tab.ts";

/** Earlier versions kept an open edit with the draft of its thread. */
type StoredDraft = Draft & { edit?: EditDraft & { messageId: string } };

/** In characters. A text box with a longer text answers late. */
const longestInBox = 20_000;

/**
 * What a user has typed or attached and not sent, by thread: in the text box, and in edits. It outlasts
 * the tab, a reload, and a change of space or account. Both panes and all windows show the same.
 */
export class ThreadDrafts {
  private readonly entries: UnsentEntries<StoredDraft>;
  private readonly boxes: DraftBoxes;
  private readonly edits: EditDrafts;
  /** Entries of boxes under whose names another window has written since. */
  private readonly movedTo = new Map<string, string>();

  constructor(
    private readonly runtime: AppRuntime,
    userId = `${runtime.session.user?.id}`,
  ) {
    this.entries = runtime.unsent.entriesOf(userId, "drafts");
    this.boxes = new DraftBoxes(runtime);
    this.edits = new EditDrafts(runtime, userId, this.boxes);
  }

  /** Puts the drafts into the tab's composer, and keeps what that holds from then on. */
  follow(tab: ThreadTab, composer: ThreadComposer): Disposer {
    const { threadId } = tab;
    const { input } = composer;
    const isKept = () => !tab.isIncognitoThread;
    const stored = this.takeOverEdit(threadId);
    if (stored) input.setup({ text: stored.text, files: this.boxes.attachmentsOf(stored) });
    this.runtime.audio.openDraft(threadId, threadId, input);
    const disposers = new Disposers();
    disposers.add(
      this.boxes.share(this.entries, threadId, input, () =>
        isKept() ? this.draftOf(input) : undefined,
      ),
      this.edits.follow(threadId, composer, isKept),
      () => isKept() && this.takeDictations(threadId, threadId),
    );
    return () => disposers.dispose();
  }

  /**
   * The same for the box of a conversation that has not begun, which each window has for itself. What it
   * is prefilled with follows the drafts that were left.
   *
   * @param offered ends that, and is no draft before the user has changed anything.
   */
  followInput(name: string, input: ComposerInput, ownerId: string, offered = ""): Disposer {
    const moved = this.entries.ids().filter((id) => id.startsWith(`${name}/`));
    for (const id of [name, ...moved]) {
      const stored = this.entries.get(id);
      // Two windows may have gone on with the same text.
      const isThere = stored?.text && input.submitText.startsWith(stored.text);
      if (stored && !isThere) this.boxes.putBeside(stored, input);
    }
    if (moved.length > 0) this.entries.put(name, this.boxes.draftOf(input));
    for (const id of moved) this.entries.remove(id);
    this.runtime.audio.openDraft(ownerId, name, input);
    const current = () => {
      const draft = this.draftOf(input);
      if (!draft || !offered || input.isTyped || !draft.text.endsWith(offered)) return draft;
      const text = draft.text.slice(0, -offered.length).trimEnd();
      return text || draft.files.length > 0 ? { ...draft, text } : undefined;
    };
    const keep = () => this.boxes.keep(this.entries, this.entryOf(name), input, current);
    let stopKeeping = keep();
    const stopListening = this.entries.onChange((id, change) => {
      // All is forgotten at a log-out.
      if (id !== this.entryOf(name) || change.kind !== "followed" || !change.state) return;
      if (!input.hasContent) return;
      if (this.entries.get(id)) this.movedTo.set(name, `${name}/${crypto.randomUUID()}`);
      stopKeeping();
      stopKeeping = keep();
    });
    return () => {
      stopListening();
      stopKeeping();
      this.takeDictations(ownerId, name);
    };
  }

  threadIds(): string[] {
    return this.entries.ids();
  }

  /** For a box that has moved elsewhere with its files. What another window has written since stays. */
  forgetInput(name: string, { submitText, pendingFiles }: ComposerInput) {
    const id = this.entryOf(name);
    const { text = "", files = [] } = this.entries.get(id) ?? {};
    const hasFiles = files.every(({ id }) => pendingFiles.some((own) => own.id === id));
    if (hasFiles && submitText.startsWith(text)) this.entries.remove(id);
  }

  /** Keeps what a box holds, and what was written into files, beside what other windows keep under the same name. */
  storeBeside(name: string, input: ComposerInput | undefined, unsaved: readonly UnsavedLines[]) {
    const draft = input ? this.boxes.draftOf(input) : { text: "", files: [] };
    const texts = unsaved.filter(({ text }) => text.length <= longestInBox);
    const attached = unsaved
      .filter((lines) => !texts.includes(lines))
      .map(({ fileName, text }) => this.boxes.attachText(fileName, text));
    this.entries.put(`${name}/${crypto.randomUUID()}`, {
      text: [draft.text, ...texts.map(({ text }) => text)].filter(Boolean).join("\n\n"),
      files: [...draft.files, ...attached],
    });
    if (input) this.boxes.keepFiles(input);
  }

  /** The next box under the name goes on with the draft of a thread, too. Answers whether there was any. */
  copy(threadId: string, name: string): boolean {
    const draft = this.entries.get(threadId);
    if (draft) this.entries.put(`${name}/${threadId}`, draft);
    return Boolean(draft);
  }

  /** The next box under the other name goes on with all of that. Answers whether there was any. */
  handOver(name: string, nextName: string): boolean {
    const ids = this.entries.ids().filter((id) => id.startsWith(`${name}/`));
    for (const id of ids) {
      const draft = this.entries.get(id);
      if (draft) this.entries.put(id.replace(name, nextName), draft);
      this.entries.remove(id);
    }
    return ids.length > 0;
  }

  /** For a thread that may come back. Until then the files stay with the page; `release` gives them up. */
  takeOut(threadId: string): { putBack(): void; release(): void } {
    const draft = this.entries.get(threadId);
    const edits = this.edits.takeOut(threadId);
    this.entries.remove(threadId);
    return {
      putBack: () => {
        if (draft) this.entries.put(threadId, draft);
        for (const [messageId, edit] of edits) this.edits.put(threadId, messageId, edit);
      },
      release: () => {
        this.runtime.audio.forgetDraft(threadId);
        for (const gone of [draft, ...edits.values()]) this.boxes.releaseFiles(gone);
      },
    };
  }

  /** For a message that another one has taken the place of. */
  moveEdit(threadId: string, messageId: string, newMessageId: string) {
    this.edits.move(threadId, messageId, newMessageId);
  }

  clear() {
    this.entries.clear();
    this.edits.clear();
  }

  private entryOf(name: string): string {
    return this.movedTo.get(name) ?? name;
  }

  private draftOf(input: ComposerInput): Draft | undefined {
    return input.hasContent ? this.boxes.draftOf(input) : undefined;
  }

  /** What is still being dictated for a box that has closed joins its stored draft. */
  private takeDictations(ownerId: string, name: string) {
    const draft = () => this.entries.get(name) ?? { text: "", files: [] };
    this.runtime.audio.redirectDictations(ownerId, {
      get text() {
        return draft().text;
      },
      setText: (text) => this.entries.put(name, { ...draft(), text }),
    });
  }

  private takeOverEdit(threadId: string): Draft | undefined {
    const stored = this.entries.get(threadId);
    if (!stored?.edit) return stored;
    const { edit, ...draft } = stored;
    const { messageId, ...edited } = edit;
    this.edits.put(threadId, messageId, { ...edited, isOpen: true });
    this.entries.put(threadId, draft);
    return draft;
  }
}
