import type { FsMove } from "../../../types/realtime.ts";
import type { FileTabConfig } from "../../../types/tab-config.ts";
import { movedPath, normalizeFsPath } from "../drive/node-keys.ts";

/** Null for a file that the move does not concern. */
export function newPathOf(
  { containerId, filePath }: Pick<FileTabConfig, "containerId" | "filePath">,
  { from, to }: FsMove,
): string | null {
  if (containerId !== from.containerId) return null;
  const oldPath = normalizeFsPath(filePath);
  // At the top of another container it may have the same path.
  const isMoved = oldPath === from.path || oldPath.startsWith(`${from.path}/`);
  return isMoved ? movedPath(oldPath, from.path, to.path) : null;
}
