import { extensionOf, setOf } from "./file-kinds.ts";
import { type MediaKind, mediaKindFromPath } from "./places/file-paths.ts";

/** Nothing of these is read to be shown. What any other holds tells whether it is text. */
const binaryExtensions =
  setOf(`pdf zip gz tgz bz2 xz zst 7z rar tar jar war apk ipa deb rpm dmg iso img exe msi dll
  so dylib a o obj lib class pyc wasm bin doc docx xls xlsx ppt pptx odt ods odp epub mobi psd heic heif tif tiff jxl
  tga woff woff2 ttf otf eot db sqlite sqlite3 parquet npy npz pkl avi mkv wmv flv wma aiff mid midi`);

export const IMAGE_MIME_BY_EXTENSION: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  bmp: "image/bmp",
  ico: "image/x-icon",
  avif: "image/avif",
};

export const MEDIA_MIME_BY_EXTENSION: Record<string, string> = {
  mp4: "video/mp4",
  webm: "video/webm",
  mov: "video/quicktime",
  m4v: "video/x-m4v",
  ogv: "video/ogg",
  mp3: "audio/mpeg",
  wav: "audio/wav",
  m4a: "audio/mp4",
  aac: "audio/aac",
  ogg: "audio/ogg",
  flac: "audio/flac",
  opus: "audio/ogg",
};

/** A name alone can't promise it: a file that holds something else is shown as what it is. */
export function isTextFilePath(path: string): boolean {
  const extension = extensionOf(path);
  if (!path || binaryExtensions.has(extension)) return false;
  return extension === "svg" || !mediaKindFromPath(path);
}

/** How a file is read; nothing is read of a "binary" one. */
export function fileKindFromPath(path: string): "text" | MediaKind | "binary" {
  return isTextFilePath(path) ? "text" : (mediaKindFromPath(path) ?? "binary");
}
