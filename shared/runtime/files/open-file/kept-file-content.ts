import { fileKindFromPath } from "../../../types/file-types.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { PendingFile } from "../thread-files.ts";
import { FileContent } from "./file-content.ts";

/** An attachment from the copy that this device keeps of it until its message is sent; null without one. */
export async function contentOfKeptFile(
  runtime: AppRuntime,
  { id, name, mimeType }: PendingFile,
): Promise<FileContent | null> {
  const spaceId = runtime.space.currentSpaceId;
  const url = spaceId && (await runtime.files.loadLocalFile(id));
  if (!url) return null;
  const config = { spaceId, readOnly: true, filePath: name, contentType: mimeType };
  const content = new FileContent(config, runtime);
  const kind = fileKindFromPath(name);
  if (kind === "text") content.setLoaded(await (await fetch(url)).text(), mimeType);
  else if (kind === "binary") content.setUnread("binary");
  else content.setLoaded(url, mimeType, true);
  // Else the content does so once it is closed.
  if (content.text !== url) URL.revokeObjectURL(url);
  return content;
}
