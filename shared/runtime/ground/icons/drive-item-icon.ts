/*
 * Chooses which icon stands for a drive item and returns it as plain data, without drawing
 * anything. A full description goes through driveItemIcon, where the order of the checks decides
 * when several flags are set. iconForItemType builds such a description from a bare type and takes
 * the same path. Plain files end at a lookup by name.
 */
import { fileTypeIconName } from "./file-type-icon.ts";

export type FolderColor = "default" | "blue" | "cyan" | "purple" | "white";

export interface AppItemIcon {
  kind: "app";
  appId: string | null;
  appName: string | null;
  iconUrl: string | null;
}

/** What stands for an item of the drive; `DriveTypeIcon` draws it. */
export type DriveItemIcon =
  | AppItemIcon
  | { kind: "brain" | "wrench" | "pencil" | "git-branch" | "file" }
  | { kind: "folder"; color: FolderColor; isOpen: boolean; weight: "fill" | "regular" }
  | { kind: "file-type"; iconName: string };

/** What an item's icon depends on. */
export interface DriveItemLook {
  name?: string | null;
  type?: string | null;
  appId?: string | null;
  appName?: string | null;
  iconUrl?: string | null;
  isSkillFolder?: boolean;
  isStandaloneSkill?: boolean;
  isSkill?: boolean;
  isMount?: boolean;
  isStorage?: boolean;
  isDraftApp?: boolean;
  isContainer?: boolean;
  hasChildren?: boolean;
  isExpanded?: boolean;
}

export function driveItemIcon(item: DriveItemLook): DriveItemIcon {
  if (item.isDraftApp) return { kind: "wrench" };
  if (item.isContainer) {
    // Has to precede the next check: a container that is both a skill folder and a skill gets the
    // brain, not an app icon.
    if (item.isStandaloneSkill || item.isSkillFolder) return { kind: "brain" };
    if (item.isSkill || item.type === "app") return appIcon(item);
    return folderIcon(item);
  }
  return item.type === "app" ? appIcon(item) : fileItemIcon(item.name);
}

export function fileItemIcon(fileName: string | null | undefined): DriveItemIcon {
  // The whole name must match, so "my-skill.md" gets the picture of its extension.
  if (fileName?.trim().toLowerCase() === "skill.md") return { kind: "brain" };
  return { kind: "file-type", iconName: fileTypeIconName(fileName) };
}

/** For an item of which only its type is known. */
export function iconForItemType(
  type: string,
  look: Pick<DriveItemLook, "name" | "appId" | "appName" | "iconUrl"> = {},
): DriveItemIcon {
  const isContainer = type !== "file";
  // The look is spread first, so the flags derived from the type win. With hasChildren set, a bare
  // "storage" gives a filled folder, which stays closed because isExpanded is not passed.
  return driveItemIcon({
    ...look,
    type,
    isMount: type === "mount" || type === "repo",
    isStorage: type === "storage",
    isContainer,
    hasChildren: isContainer,
  });
}

/** The colours of folders as "r, g, b", for tints of them. */
export const folderAccentRgb = {
  blue: "59, 130, 246",
  cyan: "100, 210, 255",
  purple: "167, 139, 250",
};

function appIcon({ appId, appName, iconUrl }: DriveItemLook): AppItemIcon {
  return {
    kind: "app",
    appId: appId ?? null,
    appName: appName ?? null,
    iconUrl: iconUrl ?? null,
  };
}

/**
 * A mount's colour wins over that of storage. An expanded folder without children is still drawn
 * closed.
 */
function folderIcon({ isMount, isStorage, isExpanded, hasChildren }: DriveItemLook): DriveItemIcon {
  return {
    kind: "folder",
    color: isMount ? "cyan" : isStorage ? "blue" : "default",
    isOpen: Boolean(isExpanded && hasChildren),
    weight: hasChildren ? "fill" : "regular",
  };
}
