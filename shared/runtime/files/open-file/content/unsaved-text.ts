import { reaction } from "mobx";
import { parseRecord } from "../../../../json.ts";
import { editorText } from "../../../../sync/editor-text.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import { jsonOf, originOf, type UnsentState } from "../../../ground/unsent/unsent-state.ts";
import { longestInStorage } from "../../../ground/unsent/unsent-store.ts";
import { fileLocationKey } from "../../places/file-location.ts";
import type { FileContent, TextSource } from "../file-content.ts";
import type { UnsavedEdit } from "../unsaved-edits.ts";
import { type EditedText, EditedTexts } from "./edited-texts.ts";
import { mergeTexts } from "./merge-texts.ts";
import { mergeWithFile } from "./save-file.ts";
import { StoredTexts } from "./stored-texts.ts";
import { editBetween } from "./text-edit.ts";

const storeAfterMs = 300;

/** To write out a longer document and find what has changed may take a frame, so that waits for a pause. */
const longText = 250_000;
const longestWaitMs = 3000;

/** A window that is still there has heard of another's text by then, and stored both. */
const answerMs = 1500;

interface FoundEdit {
  key: string;
  state: UnsentState;
  edited: EditedText;
}

/**
 * Keeps what the user has not saved of one file. The edit is small, and lies where all that is unsent does; the
 * text that it is an edit of is written once. All tabs and windows with the file show the same edit. What two
 * of them write at once is merged.
 */
export class UnsavedText {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waitsSince = 0;
  /** The entry that has the edit of this page. */
  private key: string | null = null;
  /** A change of the text or of the entry comes from here. */
  private isBusy = false;
  private readonly editedTexts: EditedTexts;
  private readonly stored = new StoredTexts();
  /** What others have stored is taken in the order in which it came. */
  private taking: Promise<void> = Promise.resolve();
  /** This page has written over it without knowing it. */
  private overwritten: FoundEdit | null = null;
  /** The text as an earlier page had it. Nobody has typed here while it is what shows. */
  private restored: TextSource | null = null;
  /** In an earlier page the user has pressed "Save", and it has reached nobody. */
  owesSave = false;
  private answerTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly userId: string | undefined;

  constructor(
    private readonly content: FileContent,
    private readonly runtime: AppRuntime,
    private readonly entries: UnsentEntries<UnsavedEdit>,
  ) {
    this.userId = runtime.session.user?.id;
    this.editedTexts = new EditedTexts(content, runtime);
  }

  follow(): Disposer {
    const { content, entries, runtime } = this;
    const disposers = new Disposers();
    disposers.add(
      reaction(
        () => [content.hasUnsavedText, content.source, content.savedText, this.isSaveDue],
        () => this.storeSoon(),
      ),
      reaction(
        () => this.currentKey,
        () => this.followFile(),
      ),
      entries.onChange((key, change) => {
        if (key !== this.currentKey || this.isBusy) return;
        this.takeOther(change.kind === "followed" ? change.state : entries.stateOf(key));
      }),
      runtime.unsent.beforeFlush.add(() => this.storeAll()),
      () => {
        this.storeAll();
        if (!content.hasUnsavedText) this.remove();
      },
    );
    return () => disposers.dispose();
  }

  /** Shows the text as the user left it; answers whether there was an edit. */
  async restore(signal: AbortSignal): Promise<boolean> {
    const { entries, runtime, userId } = this;
    const key = this.currentKey;
    if (!key || !userId) return false;
    // The browser may have ended before the entry was on the disk.
    await runtime.unsent.readBack(userId);
    const state = entries.stateOf(key);
    const edit = editOf(state);
    const edited = edit && (await this.editedTexts.find(edit));
    if (!edited || signal.aborted) return false;
    this.hold(key, state, edited);
    this.owesSave = edit.isSaveDue ?? false;
    this.whileBusy(() => this.content.restoreEdit(edited.fileText, edited.text));
    this.restored = this.content.source;
    return true;
  }

  /** Shows an edit of an earlier page in what others have written since, unless both have changed one place. */
  takeSaved(fileText: string | null) {
    const { content, restored } = this;
    if (content.source !== restored || fileText === content.fileText) return;
    const merged = mergeWithFile(content, content.fileText, content.text, fileText);
    if (merged === null) return;
    content.restoreEdit(fileText, editorText(merged));
    this.restored = content.source;
  }

  /** @param fileText is what the file has now. Where others have written since, the edit waits for the user. */
  makeUpForSave(fileText: string | null) {
    const isDue = this.owesSave && fileText === this.content.fileText;
    this.owesSave = false;
    // A save would end the load that asks this.
    if (isDue) setTimeout(() => this.content.save(this.runtime));
  }

  /** Also while a save goes on: the program may end before it is known that nobody is reached. */
  private get isSaveDue(): boolean {
    return this.content.isSaveDue || this.content.isSaving || this.owesSave;
  }

  private get currentKey(): string | null {
    return this.content.location && fileLocationKey(this.content.location);
  }

  /** The file lies somewhere else now. */
  private followFile() {
    const hasOwnEdit = this.key !== null || this.timer !== undefined;
    // Another window may have taken the edit there already.
    if (hasOwnEdit) this.store();
    else if (this.currentKey) this.takeOther(this.entries.stateOf(this.currentKey));
  }

  private storeSoon() {
    const { hasUnsavedText, source } = this.content;
    if (this.isBusy) return;
    if (!hasUnsavedText) return this.remove();
    if (this.timer === undefined) this.waitsSince = performance.now();
    else if (source.length < longText) return;
    this.stopTimer();
    const restMs = this.waitsSince + longestWaitMs - performance.now();
    this.timer = setTimeout(() => this.storeWaiting(), Math.min(storeAfterMs, restMs));
  }

  /** The page or the view is about to go. */
  private storeAll() {
    this.takeOverwritten();
    this.storeWaiting();
  }

  private storeWaiting() {
    if (this.timer !== undefined) this.store();
  }

  private store() {
    const { content, entries, runtime } = this;
    this.stopTimer();
    const { fileText, hasUnsavedText, text } = content;
    const key = this.currentKey;
    if (key !== this.key || !hasUnsavedText) this.remove();
    if (!key || !hasUnsavedText) return;
    const edit = editBetween(editorText(fileText ?? ""), text);
    const fingerprint = fileText === null ? null : this.editedTexts.keep(key, fileText);
    this.key = key;
    const entry = { fingerprint, ...edit, isSaveDue: this.isSaveDue || undefined };
    this.whileBusy(() => entries.put(key, entry, this.stored.heldId));
    this.stored.write(originOf(entries.stateOf(key)).id, text);
    // Local storage has no room for it.
    if (edit.insertText.length > longestInStorage) void runtime.unsent.flush();
  }

  private remove() {
    const { key } = this;
    this.stopTimer();
    this.owesSave = false;
    if (!key) return;
    this.key = null;
    this.whileBusy(() => this.entries.remove(key, this.stored.heldId));
    this.stored.clear();
    this.editedTexts.remove(key);
  }

  /** Another tab or window has changed the edit, saved it or given it up. */
  private takeOther(state: UnsentState | null) {
    // That an edit was removed is forgotten some time later, which says nothing new.
    if (!state) return;
    const edit = editOf(state);
    this.taking = this.taking.then(() =>
      edit ? this.takeEdit(state, edit) : this.takeRemoval(state),
    );
  }

  private async takeEdit(state: UnsentState, edit: UnsavedEdit) {
    const { content, entries, stored } = this;
    const key = this.currentKey;
    if (!key) return;
    const isOverwritten = originOf(entries.stateOf(key)).id === stored.writtenId;
    const edited = await this.editedTexts.find(edit);
    if (!edited || key !== this.currentKey || content.loadState !== "loaded") return;
    if (stored.get(originOf(state).id) !== undefined) return;
    this.forgetOverwritten();
    if (!isOverwritten) return this.merge({ key, state, edited });
    // Its window merges the two. If both did, each would go on to merge what the other has made of them.
    this.overwritten = { key, state, edited };
    // What it writes until then is made from this.
    stored.add(originOf(state).id, this.commonText(state, edited));
    this.answerTimer = setTimeout(() => this.takeOverwritten(), answerMs);
  }

  private takeOverwritten() {
    const { overwritten } = this;
    this.forgetOverwritten();
    if (overwritten && overwritten.key === this.currentKey) this.merge(overwritten);
  }

  private forgetOverwritten() {
    clearTimeout(this.answerTimer);
    this.overwritten = null;
  }

  private merge({ key, state, edited }: FoundEdit) {
    const { content, entries } = this;
    const text = content.hasUnsavedText
      ? mergeTexts(this.commonText(state, edited), content.text, edited.text)
      : edited.text;
    this.whileBusy(() => {
      // It may be an edit of a newer text of the file.
      if (text === edited.text) content.restoreEdit(edited.fileText, text);
      else if (text !== content.text) content.setText(text);
    });
    this.hold(key, state, edited);
    this.stopTimer();
    // This page may have written over it before it heard of it.
    if (text !== edited.text || entries.stateOf(key) !== state) this.storeSoon();
  }

  /** What both windows had before they wrote at once. */
  private commonText(state: UnsentState, { fileText, text }: EditedText): string {
    const { content, stored } = this;
    const common = stored.lastCommon(originOf(state).basis, text);
    if (common !== undefined) return common;
    // From another text of the file, neither may take back what the other one has saved.
    return fileText === content.fileText ? content.savedText : "";
  }

  private async takeRemoval(state: UnsentState) {
    const { content, entries, stored } = this;
    const key = this.currentKey;
    if (!key || !this.key || content.loadState !== "loaded") return;
    const { basis } = originOf(state);
    const isKnownThere = basis === undefined || stored.get(basis) === content.text;
    this.key = null;
    this.editedTexts.forget();
    if (content.isSaving) return;
    if (!isKnownThere) return this.storeSoon();
    this.stopTimer();
    stored.clear();
    // Most edits end by being saved. Then the file has what shows, and its older text would only flash up.
    const saved = await this.editedTexts.readFile().catch(() => null);
    const isTyping = this.timer !== undefined || content.isSaving;
    if (isTyping || this.key || entries.get(key)) return;
    if (saved !== null) content.setLoaded(saved);
    else content.discardChanges();
    content.refetch();
  }

  /** What shows has all of this now. */
  private hold(key: string, state: UnsentState | null, { fileText, text }: EditedText) {
    this.key = key;
    this.editedTexts.hold(key, fileText);
    this.stored.hold(originOf(state).id, text);
  }

  private whileBusy(run: () => void) {
    this.isBusy = true;
    try {
      run();
    } finally {
      this.isBusy = false;
    }
  }

  private stopTimer() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

/** Null for the state of a removed one. */
function editOf(state: UnsentState | null): UnsavedEdit | null {
  return parseRecord(jsonOf(state)) as UnsavedEdit | null;
}
