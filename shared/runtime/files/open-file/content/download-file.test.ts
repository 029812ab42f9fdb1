/*
 * Checks the exact bytes of a text download: a mark goes in front only of a CSV that has
 * characters beyond ASCII and does not begin with one yet.
 */
import { resolveObjectURL } from "node:buffer";
import { expect, test, vi } from "vitest";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import { downloadFileContent } from "./download-file.ts";

const mark = "\uFEFF";

// In the second row the file has its mark and the edited text has not; one comes out, not two.
test.each([
  ["list.csv", "Müller;1\n", null, `${mark}Müller;1\n`],
  ["list.csv", "Müller;1\n", `${mark}Müller;1\n`, `${mark}Müller;1\n`],
  ["list.csv", "Miller;1\n", null, "Miller;1\n"],
  ["list.txt", "Müller;1\n", null, "Müller;1\n"],
])("%s with %j is downloaded for other programs", async (fileName, text, fileText, expected) => {
  const downloadFile = vi.fn<AppRuntime["downloadFile"]>();
  const content = { fileName, text, fileText, fileTier: "text" };
  await downloadFileContent(
    content as unknown as FileContent,
    { downloadFile } as unknown as AppRuntime,
  );
  const saved = resolveObjectURL(`${downloadFile.mock.lastCall?.[1]}`);
  // Decoded by `Buffer`, which keeps the mark; `text()` of the blob would drop it.
  expect(Buffer.from((await saved?.arrayBuffer()) ?? new ArrayBuffer()).toString()).toBe(expected);
});
