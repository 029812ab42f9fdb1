import { createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import busboy from "busboy";
import { Refusal } from "../refusal.ts";
import { tooLarge } from "../request-size.ts";

/**
 * Writes the part "file" of a form to the disk as it comes in, and answers the other parts. Whatever fails,
 * the caller removes what has come so far.
 */
export async function receiveFile(
  { body, headers }: Request,
  place: string,
  maxBytes: number,
): Promise<Record<string, string>> {
  // The limit counts as reached by a file that just fits.
  const form = openForm(headers.get("Content-Type") ?? "", maxBytes + 1);
  const fields: Record<string, string> = {};
  let saved: Promise<void> | null = null;
  let isTooLarge = false;
  form.on("field", (name, value) => {
    fields[name] = value;
  });
  form.on("file", (name, file) => {
    if (name !== "file") return void file.resume();
    file.on("limit", () => {
      isTooLarge = true;
    });
    saved = pipeline(file, createWriteStream(place, { flush: true }));
    // With a full disk nothing would read on, and the form never end.
    saved.catch((error) => form.destroy(error));
  });
  try {
    await pipeline(body ?? [], form).finally(() => saved);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw new Refusal(400, "This file did not arrive whole.");
  }
  if (!saved) throw new Refusal(400, "There is no file in this request.");
  if (isTooLarge) throw tooLarge();
  return fields;
}

function openForm(type: string, fileSize: number) {
  try {
    return busboy({ headers: { "content-type": type }, limits: { fileSize, files: 1 } });
  } catch {
    throw new Refusal(400, "This is no form with a file.");
  }
}
