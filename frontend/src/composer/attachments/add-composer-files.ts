/*
 * Puts chosen files on a composer input and carries each one to "ready" or "error". The
 * attachments are added in one step, before anything is awaited; then the files are prepared and,
 * given a client and a space, uploaded side by side. Progress and results go back to the input by
 * attachment id, so the input holds all the state.
 */
import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type {
  ComposerAttachment,
  ComposerInput,
} from "#shared/runtime/conversation/composer/composer-input.ts";
import type { FileClient } from "#shared/runtime/files/file-client.ts";
import { fileKindFromMime, isSvgFile } from "#shared/runtime/files/file-kinds.ts";
import type { ChatFileType } from "#shared/runtime/files/thread-files.ts";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { prepareAttachmentFile } from "./prepare-attachment-file.ts";

export interface AddFilesOptions {
  maxFiles?: number;
  /** Hears of files that did not fit; without it that is the input's error. */
  onError?(message: string): void;
  /** With a client and a space the files are uploaded at once, else by whoever tracks the input. */
  fileClient?: Pick<FileClient, "startUpload">;
  /**
   * If null or missing, nothing is uploaded even with a client, and the attachment is ready once
   * prepared.
   */
  spaceId?: string | null;
  threadId?: string;
}

/** Attaches files to an input, and ends when each is ready or has failed. */
export async function addComposerFiles(
  input: ComposerInput,
  files: readonly File[],
  options: AddFilesOptions = {},
): Promise<void> {
  const { maxFiles = 10, onError = (message) => input.setError(message) } = options;
  // With a limit of 10 and 8 files pending, the first 2 of 5 new ones are kept. The lower bound
  // matters when the input is already over the limit: slice(0, -1) would keep all but the last
  // file.
  const kept = files.slice(0, Math.max(0, maxFiles - input.pendingFiles.length));
  if (kept.length < files.length) onError(t`Maximum ${maxFiles} files allowed per message`);

  const added = kept.map((file) => ({ file, attachment: attachmentOf(file) }));
  // One action, so observers see all the new files together. It has to stay ahead of the first
  // await, or calls made at the same time would count the same free places.
  runInAction(() => {
    for (const { attachment } of added) input.addFile(attachment);
  });
  await Promise.all(added.map(({ file, attachment }) => finish(input, attachment, file, options)));
}

/**
 * Object URLs hold their file in memory until they are revoked. Other previews, such as stored
 * paths, are left alone.
 */
export function releaseAttachmentPreview({ previewUrl }: Pick<ComposerAttachment, "previewUrl">) {
  if (previewUrl?.startsWith("blob:")) URL.revokeObjectURL(previewUrl);
}

function attachmentOf(file: File): ComposerAttachment {
  const fileType = fileKindFromMime(file.type, file.name);
  return {
    id: crypto.randomUUID(),
    name: file.name,
    mimeType: attachmentMimeType(file, fileType),
    fileType,
    // Other pictures get theirs once prepared: the source may be huge, or one that the page cannot show.
    previewUrl: isSvgFile(file.type, file.name) ? URL.createObjectURL(file) : null,
    file,
    progress: 0,
    status: "pending",
  };
}

/**
 * The browser's own type wins. Without one, a file that is neither image nor PDF goes as
 * text/plain, even when its kind is "binary".
 */
function attachmentMimeType({ type }: File, kind: ChatFileType): string {
  if (type) return type;
  if (kind === "image") return "image/jpeg";
  return kind === "pdf" ? "application/pdf" : "text/plain";
}

/**
 * Catches the failures of preparing and uploading and records them on the attachment, so that one
 * bad file does not end the Promise.all of the others.
 */
async function finish(
  input: ComposerInput,
  attachment: ComposerAttachment,
  source: File,
  { fileClient, spaceId, threadId = "" }: AddFilesOptions,
): Promise<void> {
  const { id } = attachment;
  const update = (patch: Partial<ComposerAttachment>) => input.updateFile(id, patch);
  const fail = (error: unknown, otherwise: string) =>
    update({ status: "error", errorMessage: failureText(error) || otherwise });

  // Preparation fills the first half of the bar: its steps 10, 30 and 100 become 5, 15 and 50.
  const prepared = await prepareAttachmentFile(source, (percent) =>
    update({ progress: Math.round(percent / 2) }),
  ).catch((error) => fail(error, t`Processing failed`));
  // Stops after a failure, and also when the file was removed while it was being prepared. Being
  // ahead of createObjectURL, it leaves no URL behind for a removed file.
  if (!prepared || !input.pendingFiles.some((other) => other.id === id)) return;

  const { file } = prepared;
  const { name } = file;
  const mimeType = file.type || attachment.mimeType;
  const uri = URL.createObjectURL(file);
  // A re-encoded picture is shown from its new bytes. An unchanged file keeps what it had: the
  // source URL for an SVG, else null.
  const previewUrl = file === source ? attachment.previewUrl : uri;
  const fields = { ...prepared, name, mimeType, uri, previewUrl };
  if (!fileClient || !spaceId) return update({ ...fields, status: "ready", progress: 100 });

  update({ ...fields, status: "uploading", progress: 50 });
  try {
    await fileClient.startUpload(id, file, name, mimeType, spaceId, threadId);
    update({ status: "ready", progress: 100 });
  } catch (error) {
    fail(error, t`Upload failed`);
  }
}
