/*
 * Saves the editor's text into a file on a computer or in a container, after reading what the file
 * holds now. That read decides: the wanted text needs no write, the text known from before leaves
 * the way free, and anything else is put to the user. A successful save marks the content and
 * fills the cache, while an error ends in a toast and false.
 */
import { t } from "@lingui/core/macro";
import { expectOkResponse } from "../../api/responses.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import { base64OfText } from "./base64.ts";
import { fileLoadErrorText } from "./file-errors.ts";
import { fileTextFrom } from "./line-ends.ts";
import { type ResolvedLocation, resolveFileLocation } from "./locate-file.ts";
import { readText, type TextRead } from "./read-file.ts";
import { cacheFileText } from "./text-cache.ts";

/** Writes a text of the editor into its file. Answers whether that has it now; a toast tells why not. */
export async function saveFileContent(
  content: FileContent,
  runtime: AppRuntime,
  text: string,
): Promise<boolean> {
  // Read before the first await, so that the whole save compares with one text, whatever the
  // content holds later.
  const { fileName, fileText: knownText } = content;
  try {
    const resolved = await resolveFileLocation(runtime, content.target);
    if (!resolved) throw new Error(t`File not found. Missing file location.`);
    const fileText = fileTextFrom(text, knownText);
    const isThere = await settleWithFile(runtime, resolved, fileName, knownText, fileText);
    if (isThere === "refused") return false;
    if (isThere === "free") await writeText(runtime, resolved, fileText);
    // Also reached for "there": a file that already has the text counts as saved without a write.
    content.markSaved(fileText, text);
    cacheFileText(runtime, resolved.location, fileText);
    return true;
  } catch (error) {
    const reason = fileLoadErrorText(error);
    runtime.toast.error(t`Couldn't save ${fileName}: ${reason}`);
    return false;
  }
}

/** Asks before it gives up what others have written since the edits began. */
async function settleWithFile(
  runtime: AppRuntime,
  resolved: ResolvedLocation,
  fileName: string,
  knownText: string | null,
  wantedText: string,
): Promise<"free" | "there" | "refused"> {
  let expected = knownText;
  // Known "A", wanted "C", found "B": the user is asked, and a yes makes "B" the expected text.
  // The next read goes through if it still finds "B", but a "D" is asked about again, since the
  // consent was for "B" alone.
  while (true) {
    const read = await readText(runtime, resolved);
    const found = textOf(read);
    if (found === wantedText) return "there";
    // Null equals null too: a file that was missing when the edits began, and still is, gets made
    // without a question.
    if (found === expected) return "free";
    const isGone = found === null;
    const mayReplace = await runtime.confirm({
      title: isGone ? t`Create ${fileName} again?` : t`Replace ${fileName}?`,
      description: isGone
        ? t`The file was deleted while you were editing it.`
        : t`The file has changed since you began to edit it. Saving replaces what is there now.`,
      confirmLabel: isGone ? t`Create` : t`Replace`,
      danger: !isGone,
    });
    if (!mayReplace) return "refused";
    expected = found;
  }
}

/** Null without a file. What is no text only has to differ from all texts. */
function textOf(read: TextRead): string | null {
  // The sign 0 also keeps it apart from null, so the user is asked about replacing the file, not
  // about creating it again.
  if (read.kind === "text") return read.text;
  return read.kind === "missing" ? null : "\0";
}

async function writeText(
  { api, computer }: AppRuntime,
  { location }: ResolvedLocation,
  text: string,
): Promise<void> {
  const { path } = location;
  if (location.type === "computer") {
    // The computer is sent base64 of the UTF-8 bytes, the container route below the text itself.
    const data = base64OfText(text);
    await computer.deviceRpc(location.computerId, "fs.write", { filePath: path, data });
    return;
  }
  const { spaceId, containerId } = location;
  await expectOkResponse(
    api.rpc.post("/spaces/:spaceId/containers/:containerId/write", {
      param: { spaceId, containerId },
      json: { path, content: text },
    }),
    (status) => t`Server error (${status})`,
  );
}
