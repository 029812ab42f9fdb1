import { reaction } from "mobx";
import { fnv1a } from "../../../fnv1a.ts";
import {
  deleteEditedText,
  selectEditedText,
  writeEditedText,
} from "../../../sync/queries/edited-texts.ts";
import type { Statement } from "../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../disposers.ts";
import type { UnsentEntries } from "../../unsent/unsent-entries.ts";
import { LONGEST_IN_STORAGE } from "../../unsent/unsent-store.ts";
import { editorText } from "../editor-text.ts";
import type { FileContent } from "../file-content.ts";
import { fileLocationKey } from "../file-location.ts";
import type { UnsavedEdit } from "../unsaved-edits.ts";
import { readText } from "./read-file.ts";
import { readCachedFileText } from "./text-cache.ts";
import { applyEdit, editBetween } from "./text-edit.ts";

const storeAfterMs = 300;

/** To write out a longer document and find what has changed may take a frame, so that waits for a pause. */
const longText = 250_000;
const longestWaitMs = 3000;

interface EditedText {
  /** Null for a file that is still to be made. */
  fileText: string | null;
  text: string;
}

/**
 * Keeps what the user has not saved of one file. The edit is small, and lies where all that is unsent does; the
 * text that it is an edit of is written once. All tabs and windows with the file show the same edit.
 */
export class UnsavedText {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waitsSince = 0;
  /** The entry that has the edit of this page. */
  private key: string | null = null;
  /** A change of the text or of the entry comes from here. */
  private isBusy = false;
  private edited = { fileText: "", fingerprint: "" };
  private readonly userId: string | undefined;

  constructor(
    private readonly content: FileContent,
    private readonly runtime: AppRuntime,
    private readonly entries: UnsentEntries<UnsavedEdit>,
  ) {
    this.userId = runtime.session.user?.id;
  }

  follow(): Disposer {
    const { content, entries, runtime } = this;
    const disposers = new Disposers();
    disposers.add(
      reaction(
        () => [content.hasUnsavedText, content.source, content.savedText],
        () => this.storeSoon(),
      ),
      reaction(
        () => this.currentKey,
        () => this.followFile(),
      ),
      entries.onChange((key) => {
        if (key === this.currentKey && !this.isBusy) void this.takeOther();
      }),
      runtime.unsent.beforeFlush.add(() => this.storeWaiting()),
      () => (content.hasUnsavedText ? this.storeWaiting() : this.remove()),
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
    const edit = entries.get(key);
    const edited = edit && (await this.textOf(edit));
    if (!edited || signal.aborted) return false;
    this.show(key, edited);
    return true;
  }

  private get currentKey(): string | null {
    return this.content.location && fileLocationKey(this.content.location);
  }

  /** The file lies somewhere else now. */
  private followFile() {
    const hasOwnEdit = this.key !== null || this.timer !== undefined;
    // Another window may have taken the edit there already.
    if (hasOwnEdit) this.store();
    else void this.takeOther();
  }

  private storeSoon() {
    const { hasUnsavedText, source } = this.content;
    if (this.isBusy) return;
    if (!hasUnsavedText) return this.remove();
    if (this.timer === undefined) this.waitsSince = Date.now();
    else if (source.length < longText) return;
    this.stopTimer();
    const restMs = this.waitsSince + longestWaitMs - Date.now();
    this.timer = setTimeout(() => this.storeWaiting(), Math.min(storeAfterMs, restMs));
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
    const fingerprint = fileText === null ? null : this.keepEditedText(key, fileText);
    this.key = key;
    this.whileBusy(() => entries.put(key, { fingerprint, ...edit }));
    // Local storage has no room for it.
    if (edit.insertText.length > LONGEST_IN_STORAGE) void runtime.unsent.flush();
  }

  /** Answers its fingerprint. */
  private keepEditedText(key: string, fileText: string): string {
    if (this.key === key && this.edited.fileText === fileText) return this.edited.fingerprint;
    const fingerprint = fingerprintOf(fileText);
    this.edited = { fileText, fingerprint };
    this.execute(writeEditedText(key, fingerprint, fileText));
    return fingerprint;
  }

  private remove() {
    const { key } = this;
    this.stopTimer();
    if (!key) return;
    this.key = null;
    this.whileBusy(() => this.entries.remove(key));
    this.execute(deleteEditedText(key));
  }

  /** Another tab or window has changed the edit, saved it or given it up. What is typed here meanwhile wins. */
  private async takeOther() {
    const { content, entries } = this;
    const isTyping = () => this.timer !== undefined || content.isSaving;
    const key = this.currentKey;
    if (!key || content.loadState !== "loaded") return;
    const edit = entries.get(key);
    // The text that it belongs to has gone with the edit, and has to be stored again.
    if (!edit && isTyping()) this.key = null;
    if (isTyping()) return;
    if (edit) {
      const edited = await this.textOf(edit);
      if (edited && !isTyping() && key === this.currentKey) this.show(key, edited);
    } else if (this.key) {
      this.key = null;
      // Most edits end by being saved. Then the file has what shows, and its older text would only flash up.
      const saved = await this.readFile().catch(() => null);
      if (isTyping() || this.key || entries.get(key)) return;
      if (saved !== null) content.setLoaded(saved);
      else content.discardChanges();
      content.refetch();
    }
  }

  private show(key: string, { fileText, text }: EditedText) {
    this.key = key;
    if (fileText !== null) this.edited = { fileText, fingerprint: fingerprintOf(fileText) };
    this.whileBusy(() => this.content.restoreEdit(fileText, text));
  }

  /** Null when what was edited can't be found any more. */
  private async textOf(edit: UnsavedEdit): Promise<EditedText | null> {
    const { content, runtime } = this;
    const { fingerprint } = edit;
    if (fingerprint === null) return { fileText: null, text: applyEdit("", edit) };
    const { location } = content;
    if (!location) return null;
    const isMeant = (fileText?: string | null): fileText is string =>
      typeof fileText === "string" && fingerprintOf(fileText) === fingerprint;
    // The page may have ended before the text was stored. The file had the same then, and so had the cache.
    const places = [
      async () => content.fileText,
      async () => {
        const statement = selectEditedText(fileLocationKey(location), fingerprint);
        return (await runtime.db.getAll(...statement))[0]?.text as string | undefined;
      },
      () => readCachedFileText(runtime, location),
      () => this.readFile(),
    ];
    for (const find of places) {
      const fileText = await find().catch(() => null);
      if (isMeant(fileText)) return { fileText, text: applyEdit(editorText(fileText), edit) };
    }
    return null;
  }

  private async readFile(): Promise<string | null> {
    const { location } = this.content;
    const read = location && (await readText(this.runtime, { location }));
    return read?.kind === "text" ? read.text : null;
  }

  /** A page that has changed its user must not write into the next one's database. */
  private execute(statement: Statement) {
    const { db, session } = this.runtime;
    if (session.user?.id !== this.userId || !db.hasEngine) return;
    db.execute(...statement).catch((error) => console.warn("[files] edited text:", error));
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

function fingerprintOf(fileText: string): string {
  return `${fileText.length}:${fnv1a(fileText)}`;
}
