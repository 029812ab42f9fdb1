import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { followMovedFile } from "../../places/follow-moved-file.ts";
import type { FileContent } from "../file-content.ts";

/**
 * A file may have been renamed or moved while no page heard of it. Answers whether the content has followed it to
 * its new place. A new one that somebody has begun to write stays where it is: its words belong to no other.
 */
export async function followUnheardMove(
  content: FileContent,
  runtime: AppRuntime,
): Promise<boolean> {
  const { location } = content;
  const isBegun = () => content.fileText === null && content.hasUnsavedText;
  if (location?.type !== "container" || isBegun()) return false;
  const { containerId, path, spaceId } = location;
  const from = { containerId, path };
  const to = await new DriveApi(runtime.api).driveFindMoved(spaceId, from).catch(() => null);
  if (to && !isBegun()) followMovedFile(runtime, { from, to });
  return content.filePath !== path || content.containerId !== containerId;
}
