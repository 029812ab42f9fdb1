import type { FileLocation } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import { fileLocationKey } from "../places/file-location.ts";

/** What the user has made of the text of a file and not saved, as the one piece that differs. */
export interface UnsavedEdit {
  /** Tells the text that was edited from others; null for that of a file that is still to be made. */
  fingerprint: string | null;
  start: number;
  removeCount: number;
  insertText: string;
  /** The user has pressed "Save", and nobody could be reached. */
  isSaveDue?: boolean;
}

/** By the keys of the files. They last until the text is saved or given up, or the user logs out. */
export function unsavedEditsOf({ session, unsent }: AppRuntime): UnsentEntries<UnsavedEdit> | null {
  return session.user ? unsent.entriesOf(session.user.id, "files") : null;
}

export function keptEditAt(
  runtime: AppRuntime | null,
  location: FileLocation | null,
): UnsavedEdit | undefined {
  if (!runtime || !location) return undefined;
  return unsavedEditsOf(runtime)?.get(fileLocationKey(location));
}

export function removeKeptEdit(runtime: AppRuntime | null, location: FileLocation | null) {
  if (runtime && location) unsavedEditsOf(runtime)?.remove(fileLocationKey(location));
}
