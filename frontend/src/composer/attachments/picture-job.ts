import { needsImageConversion } from "#shared/runtime/files/file-kinds.ts";
import { toError } from "#shared/to-error.ts";
import { downscaleImage, type ScaledPicture } from "./scale-picture.ts";

export type PictureResult =
  | ({ ok: true } & ScaledPicture)
  | { ok: false; reason: "undecodable" }
  /** No single picture shows all that the file holds. */
  | { ok: false; reason: "pages" }
  | { ok: false; reason: "failed"; message: string };

/** Makes of a picture what is sent: small enough, and as PNG or JPEG. */
export async function runPictureJob(
  file: File,
  decode: (file: File) => Promise<ImageBitmap | "pages">,
): Promise<PictureResult> {
  const picture = await decode(file).catch(() => null);
  if (!picture) return { ok: false, reason: "undecodable" };
  if (picture === "pages") return { ok: false, reason: "pages" };
  const isPng = file.type === "image/png" || needsImageConversion(file.type, file.name);
  try {
    return { ok: true, ...(await downscaleImage(picture, isPng ? "image/png" : "image/jpeg")) };
  } catch (error) {
    return { ok: false, reason: "failed", message: toError(error).message };
  }
}
