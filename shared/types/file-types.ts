import { ownValue } from "../json.ts";

/** Pictures that browsers draw. */
export const IMAGE_MIME_BY_EXTENSION = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  bmp: "image/bmp",
  ico: "image/x-icon",
  svg: "image/svg+xml",
};

/** With the films and sounds that they play: all that a page shows as such. */
export const MEDIA_MIME_BY_EXTENSION = {
  ...IMAGE_MIME_BY_EXTENSION,
  mp4: "video/mp4",
  m4v: "video/x-m4v",
  mov: "video/quicktime",
  webm: "video/webm",
  ogv: "video/ogg",
  mp3: "audio/mpeg",
  m4a: "audio/mp4",
  aac: "audio/aac",
  wav: "audio/wav",
  flac: "audio/flac",
  ogg: "audio/ogg",
  oga: "audio/ogg",
  opus: "audio/ogg",
};

/** With all else that is served to them by its type. No page asks for it, so none has to load it. */
export const MIME_BY_EXT = {
  ...MEDIA_MIME_BY_EXTENSION,
  ttf: "font/ttf",
  otf: "font/otf",
  woff: "font/woff",
  woff2: "font/woff2",
  pdf: "application/pdf",
  wasm: "application/wasm",
  xml: "application/xml",
  json: "application/json",
  map: "application/json",
  html: "text/html",
  htm: "text/html",
  css: "text/css",
  js: "text/javascript",
  mjs: "text/javascript",
  csv: "text/csv",
  md: "text/markdown",
  txt: "text/plain",
};

/** Nothing of these is read to be shown. What any other holds tells whether it is text. */
const binaryExtensions = new Set(
  `pdf zip gz tgz bz2 xz zst 7z rar tar jar war apk ipa deb rpm dmg iso img exe msi dll so dylib a o lib class pyc wasm
  bin doc docx xls xlsx ppt pptx odt ods odp epub mobi psd heic heif tif tiff jxl tga icns ttf otf woff woff2 eot db
  sqlite sqlite3 parquet npy npz pkl avi mkv wmv flv mpg mpeg wma aiff mid midi`.split(/\s+/),
);

export type MediaKind = "image" | "video" | "audio";

/** In lower case; empty for a name without a dot. */
export function extensionOf(name: string): string {
  return /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? "";
}

export function mediaTypeFromPath(path: string): string | undefined {
  return ownValue(MEDIA_MIME_BY_EXTENSION, extensionOf(path));
}

/** The first word of its type. */
export function mediaKindFromPath(path: string): MediaKind | null {
  return (mediaTypeFromPath(path)?.split("/")[0] as MediaKind | undefined) ?? null;
}

/** How a file is read. A name alone can't promise it: a "text" that holds something else is shown as what it is. */
export function fileKindFromPath(path: string): "text" | MediaKind | "binary" {
  const extension = extensionOf(path);
  if (!path || binaryExtensions.has(extension)) return "binary";
  return (extension !== "svg" && mediaKindFromPath(path)) || "text";
}

export function isTextFilePath(path: string): boolean {
  return fileKindFromPath(path) === "text";
}

/** Without a charset, which the file itself may tell. */
export function typeOfPath(path: string): string | undefined {
  return ownValue(MIME_BY_EXT, extensionOf(path));
}

export function mimeForPath(path: string): string {
  const type = typeOfPath(path) ?? "application/octet-stream";
  return /^text|json/.test(type) ? `${type}; charset=utf-8` : type;
}
