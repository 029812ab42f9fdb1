import { t } from "@lingui/core/macro";
import { fileTextFrom } from "../../../../sync/line-ends.ts";
import { extensionOf } from "../../../../types/file-types.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import { resolveFileLocation } from "./locate-file.ts";
import { hostedFileUrl, readMedia } from "./read-file.ts";

/** A URL is passed in any case: a text that begins like one would lead the page there. */
export async function downloadFileContent(content: FileContent, runtime: AppRuntime) {
  const { contentType, fileName, fileTier, readOnlyCause } = content;
  // A text of another encoding would come out as UTF-8.
  if (fileTier !== "text" || readOnlyCause) {
    const url = await bytesUrl(content, runtime);
    runtime.downloadFile(fileName, url, contentType);
    if (url !== content.text) revokeLater(url);
    return;
  }
  const text = fileTextFrom(content.text, content.fileText);
  // Spreadsheets take one without a mark for a text in an older encoding.
  const isBare = extensionOf(fileName) === "csv" && /^[^\uFEFF]/.test(text);
  const mark = isBare && /[\u0080-\uFFFF]/.test(text) ? "\uFEFF" : "";
  const url = URL.createObjectURL(new Blob([mark, text], { type: contentType ?? "text/plain" }));
  runtime.downloadFile(fileName, url, contentType);
  revokeLater(url);
}

/** The browser reads it after this task. */
function revokeLater(url: string) {
  setTimeout(() => URL.revokeObjectURL(url), 60_000);
}

async function bytesUrl(content: FileContent, runtime: AppRuntime): Promise<string> {
  if (content.fileTier === "binary" && /^(blob|data):/.test(content.text)) return content.text;
  const resolved = await resolveFileLocation(runtime, content.target);
  if (!resolved) throw new Error(t`File not found. Missing file location.`);
  const { location, mountPath } = resolved;
  if (location.type === "computer" || mountPath) return (await readMedia(runtime, resolved)).url;
  return `${await hostedFileUrl(runtime, location)}&download=1`;
}
