/*
 * Finds the breadcrumbs of an open skill and the app it belongs to, from the rows the drive has
 * read.
 */
import { t } from "@lingui/core/macro";
import type { DriveData } from "../../drive/drive-data.ts";
import { fsNodeKey, splitFsPath } from "../../drive/node-keys.ts";
import { skillFolderKeys } from "../../drive/skill-folder-keys.ts";
import { type FileBreadcrumb, fileBreadcrumbs } from "../../places/file-paths.ts";
import type { FileContent } from "../file-content.ts";

export interface SkillLocation {
  /** The last one is the file itself. */
  segments: FileBreadcrumb[];
  /** What holds the skill, unless it is one of the drive's own. */
  app: { id: string; name: string; iconUrl: string | null } | null;
}

export function skillLocation(
  { containerId: id, containerName: name, filePath }: FileContent,
  drive: DriveData,
): SkillLocation | null {
  // With a drive that isn't read yet, one of its own skills would find no row and pass for an
  // app's.
  if (!id || !drive.isRead) return null;
  const folderKey = fsNodeKey(id, splitFsPath(filePath).dirPath);
  if (skillFolderKeys(drive.skillRows).has(folderKey)) {
    return { segments: fileBreadcrumbs({ filePath, containerName: t`Drive` }), app: null };
  }
  // Comes after the drive's own skills, which need no container name.
  if (!name) return null;
  const app = { id, name, iconUrl: drive.driveItemIconMap.get(id) ?? null };
  return { segments: fileBreadcrumbs({ filePath, containerName: name }), app };
}
