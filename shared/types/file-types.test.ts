/*
 * Checks how paths are sorted into kinds by their last extension.
 */
import { expect, test } from "vitest";
import { fileKindFromPath } from "./file-types.ts";

// Looked up by plain index, `constructor` would find an inherited function, on which `split`
// fails.
test.each([
  ["Dockerfile", "text"],
  ["notes", "text"],
  ["Dockerfile.dev", "text"],
  ["app.log.1", "text"],
  ["build/.env.local", "text"],
  ["icon.SVG", "text"],
  ["photo.JPG", "image"],
  ["photo.HEIC", "binary"],
  ["archive.tar.gz", "binary"],
  ["notes.constructor", "text"],
  ["song.opus", "audio"],
])("%s is read as %s", (path, kind) => {
  expect(fileKindFromPath(path)).toBe(kind);
});
