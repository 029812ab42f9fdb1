/*
 * Works out what a row becomes when pinned to the sidebar: a file, a folder or an app, each with
 * its title. Items in the trash and drafts of apps give null.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { SidebarPinConfig } from "../../../workspace/sidebar/sidebar-pins.ts";
import { parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "./drive-row.ts";

export interface PinTarget {
  config: SidebarPinConfig;
  title: string;
}

/** What stands above the tree when the row is pinned; null for a row that can't be. */
export function pinTargetOf(runtime: AppRuntime, row: DriveFlatRow): PinTarget | null {
  const { flags, key, node } = row;
  const { item, name, type } = node;
  const spaceId = runtime.space.currentSpaceId ?? "";
  if (item.deletedAt) return null;
  const place = parseFsNodeKey(key);
  if (place) {
    // Inside a container only files can be pinned; its directories end here and never reach the
    // folder case below.
    if (type !== "file") return null;
    const { containerId, path: filePath } = place;
    return { config: { type: "file", spaceId, containerId, filePath }, title: name };
  }
  // An empty name counts as missing too, so the last part of the path steps in before "Untitled".
  const title = item.name || splitFsPath(item.path).entryName || t`Untitled`;
  if (type === "folder") {
    const { id: driveItemId, path } = item;
    return { config: { type: "drive-folder", spaceId, driveItemId, path }, title };
  }
  if (type !== "app" || flags.isDraftApp) return null;
  const iconUrl = runtime.drive.data.driveItemIconMap.get(item.id);
  return { config: { type: "app", spaceId, appId: item.id, appName: title, iconUrl }, title };
}
