/*
 * Decides what a click on a row leads to. `tabConfigOf` is asked first, and only a row without a
 * tab whose behavior is "expand" is toggled; any other is left alone.
 */
import type { TabConfig } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { OpenOptions } from "../../../workspace/panes/open-defaults.ts";
import { joinFsPath, parseFsNodeKey } from "../node-keys.ts";
import { skillFile } from "./directory-level.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import { rowBehavior } from "./row-behavior.ts";
import type { RowTree } from "./row-tree.ts";

/** Opens a folder in the tree, and all else in a tab. */
export function openRow(
  runtime: AppRuntime,
  tree: Pick<RowTree, "toggleExpanded">,
  row: DriveFlatRow,
  options: OpenOptions = {},
) {
  const config = tabConfigOf(row, runtime.space.currentSpaceId ?? "");
  if (config) runtime.panes.navigation.openResource({ ...options, config });
  else if (rowBehavior(row).openMode === "expand") tree.toggleExpanded(row.key);
}

/** Null for a row that opens no tab. */
function tabConfigOf(row: DriveFlatRow, spaceId: string): TabConfig | null {
  const { flags, key, node } = row;
  const { fullPath: filePath, item, name } = node;
  const file = (containerId: string, path: string): TabConfig => ({
    type: "file",
    spaceId,
    containerId,
    filePath: path,
  });
  const place = parseFsNodeKey(key);
  // Must come before the switch: the row's category knows nothing of skills, so this would be
  // treated as a plain folder. The key "fs:box:skill" gives the path "skill/SKILL.md" in "box".
  if (flags.isSkillFolder && place) {
    return file(place.containerId, joinFsPath(place.path, skillFile));
  }
  // Here the item's own id serves as the container's. Asked before the draft, so a draft that is
  // purely a skill opens its skill file.
  if (flags.isPureSkillApp) return file(item.id, skillFile);
  if (flags.isDraftApp) {
    // The build of an app, which has no tab of its own.
    return { type: "app", spaceId, appId: item.parentDriveItemId ?? item.id, appName: name };
  }
  switch (rowBehavior(row).openMode) {
    case "app":
      return { type: "app", spaceId, appId: item.id, appName: name };
    case "file":
      // A file in a container is found by container and path, any other by its item's id.
      if (place) return file(place.containerId, place.path);
      return { type: "file", spaceId, filePath, driveItemId: item.id };
    default:
      return null;
  }
}
