import { fnv1a } from "../../../../fnv1a.ts";
import { editorText } from "../../../../sync/editor-text.ts";
import {
  deleteEditedText,
  selectEditedText,
  writeEditedText,
} from "../../../../sync/queries/edited-texts.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fileLocationKey } from "../../places/file-location.ts";
import type { FileContent } from "../file-content.ts";
import type { UnsavedEdit } from "../unsaved-edits.ts";
import { readText } from "./read-file.ts";
import { readCachedFileText } from "./text-cache.ts";
import { applyEdit } from "./text-edit.ts";

export interface EditedText {
  /** Null for a file that is still to be made. */
  fileText: string | null;
  text: string;
}

/** Keeps the text of a file that its unsaved edit was made in, without which the edit says nothing. */
export class EditedTexts {
  /** What the database has. */
  private kept: { key: string; fileText: string; fingerprint: string } | null = null;
  private readonly userId: string | undefined;

  constructor(
    private readonly content: FileContent,
    private readonly runtime: AppRuntime,
  ) {
    this.userId = runtime.session.user?.id;
  }

  /** Answers its fingerprint. */
  keep(key: string, fileText: string): string {
    const { kept } = this;
    if (kept?.key === key && kept.fileText === fileText) return kept.fingerprint;
    const fingerprint = fingerprintOf(fileText);
    this.kept = { key, fileText, fingerprint };
    this.execute(writeEditedText(key, fingerprint, fileText));
    return fingerprint;
  }

  /** Another page has kept it. */
  hold(key: string, fileText: string | null) {
    this.kept = fileText === null ? null : { key, fileText, fingerprint: fingerprintOf(fileText) };
  }

  /** It has gone with the edit of another page, and has to be stored again. */
  forget() {
    this.kept = null;
  }

  remove(key: string) {
    this.kept = null;
    this.execute(deleteEditedText(key));
  }

  /** Null when what was edited can't be found any more. */
  async find(edit: UnsavedEdit): Promise<EditedText | null> {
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

  async readFile(): Promise<string | null> {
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
}

function fingerprintOf(fileText: string): string {
  return `${fileText.length}:${fnv1a(fileText)}`;
}
