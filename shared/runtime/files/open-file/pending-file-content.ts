/*
 * Makes a read-only FileContent for an attachment, from its finished upload or else from its
 * preview address.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import { isLocalUrl } from "../file-client.ts";
import type { PendingFile } from "../thread-files.ts";
import { FileContent } from "./file-content.ts";

/** To look at an attachment before it is sent; null while there is nothing to be seen of it. */
export function contentOfPendingFile(runtime: AppRuntime, file: PendingFile): FileContent | null {
  const { id, fileType, name, previewUrl } = file;
  const spaceId = runtime.space.currentSpaceId;
  const upload = runtime.files.getUpload(id);
  const result = upload?.status === "ready" ? upload.result : null;
  // Either source is enough, but without a current space there is no content at all.
  if (!spaceId || !(result || previewUrl)) return null;
  const config = {
    spaceId,
    readOnly: true,
    filePath: result?.path ?? name,
    containerId: result?.containerId,
    contentType: result?.mimeType ?? file.mimeType,
  };
  const content = new FileContent(config, runtime);
  // Just an image with a local preview counts as loaded at once. Any other content is returned
  // unloaded, with the upload's path and container if it has them.
  const isHere = fileType === "image" && previewUrl && isLocalUrl(previewUrl);
  if (isHere) content.setLoaded(previewUrl, file.mimeType);
  return content;
}
