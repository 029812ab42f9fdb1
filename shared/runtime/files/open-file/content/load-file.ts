import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import { editorText } from "../../../../sync/editor-text.ts";
import { fileKindFromPath } from "../../../../types/file-types.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import {
  type FileHost,
  fileLoadErrorText,
  isFileGone,
  isRetryableFileError,
} from "./file-errors.ts";
import { type ResolvedLocation, resolveFileLocation } from "./locate-file.ts";
import { readMedia, readText } from "./read-file.ts";
import { cacheFileText, invalidateCachedFileText, readCachedFileText } from "./text-cache.ts";
import { followUnheardMove } from "./unheard-move.ts";
import type { UnsavedText } from "./unsaved-text.ts";
import { hostOf, wakeComputerOf } from "./wake-computer.ts";

/** Before each try. */
const waitsMs = [0, 2000, 3000];

export interface LoadOptions {
  /** Without the text that is known of the file. */
  force: boolean;
  /** Aborted once another load counts. */
  signal: AbortSignal;
  /** The user wants to see it, also when its computer has to be woken for that. */
  isAwaited: boolean;
}

/** Shows what is known of a file, and then what the file has. */
export async function loadFileContent(
  content: FileContent,
  runtime: AppRuntime,
  unsaved: UnsavedText | null,
  { force, signal, isAwaited }: LoadOptions,
): Promise<void> {
  // A change that is told from now on may come after the reading.
  runInAction(() => {
    content.isOutdated = false;
  });
  const resolved = await resolveFileLocation(runtime, content.target);
  if (signal.aborted) return;
  if (!resolved) return content.setLoadError(t`File not found. Missing file location.`);
  const { location } = resolved;
  content.applyLocation(location);
  const kind = kindOf(content);
  if (kind === "binary") return content.setUnread("binary");
  if (force) invalidateCachedFileText(runtime, location);
  let cached: string | null = null;
  if (kind === "text" && content.loadState !== "loaded") {
    const isRestored = await unsaved?.restore(signal);
    if (!isRestored && !force) cached = await readCachedFileText(runtime, location);
    if (signal.aborted) return;
    runInAction(() => {
      content.hasKeptEdit = false;
      if (cached !== null) content.setLoaded(cached);
    });
  }
  const read = async () => {
    if (kind !== "text") return takeMedia(content, runtime, resolved, signal);
    const text = await takeText(content, runtime, resolved, signal);
    if (signal.aborted || (text !== null && text === cached)) return;
    // From the cache a text is shown to be edited: one of another encoding would be written back as UTF-8, and that of
    // a deleted file would come back.
    if (text === null) invalidateCachedFileText(runtime, location);
    else cacheFileText(runtime, location, text);
    unsaved?.makeUpForSave(text);
    unsaved?.takeSaved(text);
  };
  // What shows already is no reason to wake anything.
  const wake = async () =>
    isAwaited && content.loadState === "loading" && wakeComputerOf(content, runtime, signal);
  await untilRead(content, read, wake, signal).catch((error) => {
    if (!signal.aborted) fail(content, error, hostOf(content, runtime));
  });
}

/** Attachments may have a name without an extension, and a type all the same. */
function kindOf({ contentType = "", fileExtension, filePath }: FileContent) {
  const isMedia = !fileExtension && /^(image|video|audio)\//.test(contentType);
  return isMedia ? "media" : fileKindFromPath(filePath);
}

/** `wake` answers whether it has just got the computer of the file up. */
async function untilRead(
  content: FileContent,
  read: () => Promise<void>,
  wake: () => Promise<boolean>,
  signal: AbortSignal,
) {
  for (const waitMs of waitsMs) {
    if (waitMs > 0 && !(await wake())) {
      content.setStatusDetail(t`Reconnecting...`);
      await new Promise((resolve) => setTimeout(resolve, waitMs));
    }
    if (signal.aborted) return;
    try {
      return await read();
    } catch (error) {
      if (signal.aborted) return;
      if (!isRetryableFileError(error) || waitMs === waitsMs.at(-1)) throw error;
    }
  }
}

/** What the user has changed stays, and so does a text that only could not be read again. */
function fail(content: FileContent, error: unknown, host: FileHost) {
  const isGone = content.location?.type === "container" && isFileGone(error);
  if (content.hasUnsavedText || (content.loadState === "loaded" && !isGone)) return;
  content.setLoadError(fileLoadErrorText(error, host));
}

async function takeMedia(
  content: FileContent,
  runtime: AppRuntime,
  resolved: ResolvedLocation,
  signal: AbortSignal,
) {
  const { url, contentType } = await readMedia(runtime, resolved, signal);
  if (signal.aborted) URL.revokeObjectURL(url);
  else content.setLoaded(url, contentType, true);
}

/** Answers the text that the file can be edited as. */
async function takeText(
  content: FileContent,
  runtime: AppRuntime,
  resolved: ResolvedLocation,
  signal: AbortSignal,
): Promise<string | null> {
  const read = await readText(runtime, resolved, signal);
  if (signal.aborted) return null;
  // Its new place is read next.
  if (read.kind === "missing" && (await followUnheardMove(content, runtime))) return null;
  if (signal.aborted) return null;
  const fileText = read.kind === "text" ? read.text : null;
  runInAction(() => {
    if (content.hasUnsavedText && editorText(fileText ?? "") !== content.text) {
      if (fileText !== content.fileText) content.isOutdated = true;
    } else if (read.kind === "missing") {
      // A new file is begun by its link. One that was there is gone.
      if (content.wasThere || content.readOnly) content.setLoadError(t`File not found`);
      else content.setNew();
    } else if (read.kind === "text") {
      content.readOnlyCause = read.isUtf8 ? null : "encoding";
      const isShown = content.loadState === "loaded" && content.fileText === fileText;
      if (!isShown) content.setLoaded(read.text, read.contentType);
      // The text came from the cache while nobody could say where a frame gets the document.
      else if (content.isPreviewable && content.previewSrcResolved && !content.previewSrc)
        void content.resolvePreviewSrc();
    } else {
      content.setUnread(read.kind);
    }
  });
  return read.kind === "text" && read.isUtf8 ? read.text : null;
}
