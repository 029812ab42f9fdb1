/*
 * Reduces a drive item and its row key to the yes-or-no traits by which rows are classified and
 * opened. Whether the item is a skill is settled first, because a skill is always a container and
 * never counts as a browsed or published app.
 */
import {
  canOpenBuild,
  type DriveItem,
  isContainerItem,
  isGitBackedMount,
  isPublishedApp,
} from "../drive-items.ts";
import { parseFsNodeKey } from "../node-keys.ts";
import type { DriveNodeFlags } from "./drive-row.ts";

export function driveNodeFlags(
  item: DriveItem,
  key: string,
  browsingFiles: ReadonlySet<string>,
  skillFolders: ReadonlySet<string>,
): DriveNodeFlags {
  const isFsEntry = parseFsNodeKey(key) !== null;
  const isFolder = item.type === "folder";
  // Looked up by row key, so a folder that is a drive item of its own never counts.
  const isSkillFolder = isFsEntry && isFolder && skillFolders.has(key);
  const isStandaloneSkill = item.type === "skill";
  const isPureSkillApp = isPureSkill(item);
  const isSkill = isStandaloneSkill || isSkillFolder || isPureSkillApp;
  return {
    isFsEntry,
    isFolder,
    isSkillFolder,
    isStandaloneSkill,
    isPureSkillApp,
    isSkill,
    isMount: item.type === "mount",
    isGitBacked: isGitBackedMount(item),
    isStorage: item.type === "storage",
    isBrowsingApp: item.type === "app" && !isSkill && browsingFiles.has(item.id),
    isPublishedApp: !isSkill && isPublishedApp(item),
    isDraftApp: item.type === "app" && Boolean(item.parentDriveItemId),
    canOpenBuild: canOpenBuild(item),
    isContainer: isSkill || isContainerItem(item),
  };
}

/**
 * A second component of whatever kind makes it an ordinary app, and so does a missing list.
 */
function isPureSkill({ type, componentTypes = [] }: DriveItem): boolean {
  return type === "app" && componentTypes.length === 1 && componentTypes[0] === "skill";
}
