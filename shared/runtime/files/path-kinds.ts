import { lastPathSegment } from "../../last-path-segment.ts";
import { codeExtensions, extensionOf, plainTextExtensions, setOf } from "./file-kinds.ts";
import { type MediaKind, mediaKindFromPath } from "./file-paths.ts";

const furtherTextExtensions = setOf(`mjs cjs astro sass styl graphql gql proto zig nim v dart ex exs
  erl hs elm clj lua r jsonc json5 plist properties rst tex adoc org mdx fish ps1 bat cmd svg tsv cmake
  gradle rake lock editorconfig gitignore gitattributes dockerignore eslintrc prettierrc babelrc`);

const textFileNames = setOf(`dockerfile makefile rakefile gemfile procfile readme license changelog
  contributing .gitignore .gitattributes .dockerignore .editorconfig .eslintrc .prettierrc .babelrc
  .env .env.local .env.example`);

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

export function isTextFilePath(path: string): boolean {
  const name = lastPathSegment(path).toLowerCase();
  if (!path) return false;
  const extension = extensionOf(name);
  return (
    extension === "" ||
    textFileNames.has(name) ||
    [codeExtensions, plainTextExtensions, furtherTextExtensions].some((set) => set.has(extension))
  );
}

/** How a file is read; nothing is read of a "binary" one. */
export function fileKindFromPath(path: string): "text" | MediaKind | "binary" {
  return isTextFilePath(path) ? "text" : (mediaKindFromPath(path) ?? "binary");
}
