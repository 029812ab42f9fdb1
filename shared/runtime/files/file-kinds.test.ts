/*
 * Checks how a MIME type and a name together decide an attachment's kind, and a name its label.
 */
import { expect, test } from "vitest";
import { fileKindFromMime, fileTypeLabel } from "./file-kinds.ts";

// A known code extension beats a video type, while "photo.jpg" without a type stays binary.
test.each([
  ["image/webp", "a", "image"],
  ["", "photo.HEIC", "image"],
  ["", "photo.jpg", "binary"],
  ["image/svg+xml", "icon", "code"],
  ["application/pdf", "a.txt", "pdf"],
  ["video/mp2t", "main.ts", "code"],
  ["text/calendar", "a.ics", "text"],
  ["", "go", "binary"],
])("an attachment of type %j named %j is of kind %s", (type, name, kind) => {
  expect(fileKindFromMime(type, name)).toBe(kind);
});

test.each([
  ["Notes.MD", "Markdown"],
  ["data.parquet", "PARQUET"],
  ["notes", "NOTES"],
  ["notes.", "File"],
])("%j is labelled %s", (name, label) => {
  expect(fileTypeLabel(name)).toBe(label);
});
