import { t } from "@lingui/core/macro";
import { extensionOf } from "../../types/file-types.ts";
import type { ChatFileType, PendingFile } from "./thread-files.ts";

const setOf = (words: string) => new Set(words.split(/\s+/));

const codeExtensions = setOf(`js ts jsx tsx py rb go rs java c cpp h hpp cs php swift kt scala sh
  bash zsh sql html css scss less vue svelte yml yaml toml ini conf xml`);
const plainTextExtensions = setOf("txt md json csv log env");

/** In pixels. Models gain nothing from a longer side. */
export const maxPictureSide = 1568;
/** Of a JPEG. Letters on a screen are still sharp. */
export const photoQuality = 0.85;

const shownImageTypes = setOf("image/jpeg image/png image/gif image/webp");
const convertedImageTypes = setOf(`image/tiff image/bmp image/x-bmp image/vnd.ms-bmp image/avif
  image/jxl image/heic image/heif image/x-icon image/vnd.microsoft.icon image/tga image/x-tga`);
const convertedImageExtensions = setOf("tiff tif bmp avif heic heif ico tga jxl");

/** An extension that is not here is its own label. */
const extensionsByLabel = {
  TypeScript: "ts tsx",
  JavaScript: "js jsx",
  Python: "py",
  Ruby: "rb",
  Go: "go",
  Rust: "rs",
  Java: "java",
  "C++": "cpp",
  "C#": "cs",
  Swift: "swift",
  Kotlin: "kt",
  Markdown: "md",
  Text: "txt",
  Image: "png jpg jpeg gif webp",
  YAML: "yml",
  Shell: "sh",
};

/** The kind of an attachment. Common pictures are known by their type alone. */
export function fileKindFromMime(mimeType: string, name: string): ChatFileType {
  if (shownImageTypes.has(mimeType)) return "image";
  if (mimeType === "application/pdf") return "pdf";
  if (isSvgFile(mimeType, name)) return "code";
  if (needsImageConversion(mimeType, name)) return "image";
  const extension = extensionOf(name);
  if (codeExtensions.has(extension)) return "code";
  return plainTextExtensions.has(extension) || mimeType.startsWith("text/") ? "text" : "binary";
}

export function isSvgFile(mimeType: string, name: string): boolean {
  return mimeType === "image/svg+xml" || extensionOf(name) === "svg";
}

/** A picture in a format that the service cannot take. */
export function needsImageConversion(mimeType: string, name: string): boolean {
  return convertedImageTypes.has(mimeType) || convertedImageExtensions.has(extensionOf(name));
}

export function isUploadPending(status: PendingFile["status"]): boolean {
  return status === "pending" || status === "uploading";
}

export function fileTypeLabel(name: string): string {
  const last = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const known = Object.entries(extensionsByLabel).find(([, words]) => setOf(words).has(last));
  const label = known?.[0] ?? last.toUpperCase();
  // The others are names.
  if (label === "Image") return t`Image`;
  return label === "Text" ? t`Text` : label || t`File`;
}
