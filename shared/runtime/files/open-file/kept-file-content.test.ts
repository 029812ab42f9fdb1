/*
 * Checks what contentOfKeptFile makes of a device's own copy, with a runtime that has one for the
 * id "1" and no other.
 */
import { expect, test } from "vitest";
import { testRuntime } from "../../testing.ts";
import { contentOfKeptFile } from "./kept-file-content.ts";

test.each([
  ["a.md", "", { fileTier: "text", text: "words", readOnly: true }],
  ["go.mod", "audio/x-mod", { fileTier: "text", mediaKind: null }],
  ["a.png", "", { fileTier: "binary", text: "data:,words", mediaKind: "image" }],
  ["a.zip", "", { fileTier: "binary", text: "" }],
])("%s is shown before it is uploaded", async (name, mimeType, expected) => {
  const runtime = testRuntime({
    files: { loadLocalFile: async (id) => (id === "1" ? "data:,words" : null) },
    space: { currentSpaceId: "home" },
  });
  // The fileType stays "text" even for a.png and a.zip: contentOfKeptFile goes by the name alone.
  const file = { id: "1", name, mimeType, fileType: "text" } as const;
  expect(await contentOfKeptFile(runtime, file)).toMatchObject({
    loadState: "loaded",
    ...expected,
  });
  // Without a kept copy there is nothing to show.
  expect(await contentOfKeptFile(runtime, { ...file, id: "2" })).toBeNull();
});
