import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import { fileLoadErrorText } from "./file-errors.ts";
import { resolveFileLocation } from "./locate-file.ts";
import { findFile } from "./read-file.ts";
import { hostOf } from "./wake-computer.ts";

/** Why a file that has an address can't be read from there; null when it can. */
export async function whyOutOfReach(
  content: FileContent,
  runtime: AppRuntime,
): Promise<string | null> {
  try {
    const resolved = await resolveFileLocation(runtime, content.target);
    if (resolved) await findFile(runtime, resolved);
    return null;
  } catch (error) {
    return fileLoadErrorText(error, hostOf(content, runtime));
  }
}
