/*
 * Turns a chosen file into the one that is sent. Pictures go through preparePicture, and its
 * result becomes a renamed file with its size or an error with a text for the user; other files
 * pass through unchanged.
 */
import { t } from "@lingui/core/macro";
import { fileKindFromMime, needsImageConversion } from "#shared/runtime/files/file-kinds.ts";
import { extensionOf } from "#shared/types/file-types.ts";
import { preparePicture } from "./picture-workers.ts";
import type { Size } from "./scale-picture.ts";

export interface PreparedFile extends Partial<Size> {
  file: File;
}

/** A file as it is sent. Only pictures change; they get the type and the extension of their new bytes. */
export async function prepareAttachmentFile(
  file: File,
  onProgress: (percent: number) => void,
): Promise<PreparedFile> {
  onProgress(10);
  const isPicture = fileKindFromMime(file.type, file.name) === "image";
  if (isPicture) onProgress(30);
  // A failed picture throws here, so 100 is reported only on success.
  const prepared = isPicture ? await preparedPicture(file) : { file };
  onProgress(100);
  return prepared;
}

async function preparedPicture(file: File): Promise<PreparedFile> {
  const { name } = file;
  const result = await preparePicture(file);
  if (result.ok) {
    const { blob, width, height } = result;
    return { file: new File([blob], nameFor(name, blob.type), { type: blob.type }), width, height };
  }
  // The original goes out whole, without a width or height.
  if (result.reason === "pages") return { file };
  if (result.reason === "failed") throw new Error(result.message);
  const isConverted = needsImageConversion(file.type, name);
  throw new Error(isConverted ? t`Cannot decode ${name}` : t`Failed to load image`);
}

/**
 * As PNG, "scan.v2.tiff" becomes "scan.v2.png"; as JPEG, "photo.jpeg" keeps its name. A name
 * without an extension stays as it is.
 */
function nameFor(name: string, type: string): string {
  const fitting = type === "image/png" ? ["png"] : ["jpg", "jpeg"];
  return fitting.includes(extensionOf(name)) ? name : name.replace(/\.[^.]+$/, `.${fitting[0]}`);
}
