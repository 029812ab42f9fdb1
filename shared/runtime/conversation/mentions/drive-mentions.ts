import type { Mention, MentionKind } from "../../../types/mention.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import {
  LOAD_MORE_KEY_PREFIX,
  parseFsNodeKey,
  TRASH_NODE_KEY,
} from "../../files/drive/node-keys.ts";
import { fileTypeIconName } from "../../ground/icons/file-type-icon.ts";

export const DRIVE_ITEM_ICON_NAMES: Record<string, string> = {
  folder: "folder",
  app: "package",
  repo: "git-branch",
  file: "file",
  mount: "folder",
  storage: "hard-drives",
  skill: "brain",
};

export interface DriveRow {
  key: string;
  name: string;
  nodeType: string;
  /** A file or folder inside a drive item, and no item itself. */
  isFsEntry: boolean;
  item: { id?: string; path?: string; parentPath?: string; type?: string };
}

export function mentionKindForItemType(itemType: string): MentionKind {
  return itemType === "app" || itemType === "folder" ? itemType : "file";
}

/** The mention of a row of the drive's tree. Throws when there can be none. */
export function resolveDriveMention({ space, drive }: AppRuntime, key: string): Mention {
  if (!space.currentSpaceId) throw new Error("No space selected");
  const row = drive.flatItems.find((one) => one.key === key);
  if (!row) throw new Error("Drive item not found");
  const { name, type: nodeType, item } = row.node;
  const { isFsEntry } = row.flags;
  return driveRowToMention({ key, name, nodeType, isFsEntry, item }, space.currentSpaceId);
}

export function driveRowToMention(row: DriveRow, spaceId: string): Mention {
  const { key, name: label, item } = row;
  if (!spaceId) throw new Error("Drive mention is missing spaceId");
  if (key.startsWith(LOAD_MORE_KEY_PREFIX) || item.id === TRASH_NODE_KEY) {
    throw new Error("This drive row cannot be mentioned");
  }
  if (row.isFsEntry) return { ...fsEntryMention(row), spaceId };

  const { id, path, parentPath, type: itemType = row.nodeType } = item;
  if (!id) throw new Error("Drive mention is missing item id");
  const type = mentionKindForItemType(itemType);
  const iconName = DRIVE_ITEM_ICON_NAMES[itemType] ?? "file";
  const mention = { id, type, label, iconName, itemType, spaceId };
  if (type === "app") return { ...mention, appId: id };
  return { ...mention, subtitle: parentPath || undefined, containerId: id, path };
}

export function parentPathOf(path: string): string | undefined {
  return path.slice(0, Math.max(0, path.lastIndexOf("/"))) || undefined;
}

function fsEntryMention({ key, name, nodeType }: DriveRow): Mention {
  const place = parseFsNodeKey(key);
  if (!place) throw new Error("Filesystem mention is missing container or path");
  const type = nodeType === "folder" ? "folder" : "file";
  return {
    id: key,
    type,
    label: name,
    subtitle: parentPathOf(place.path),
    iconName: type === "folder" ? "folder" : fileTypeIconName(name),
    itemType: type,
    ...place,
  };
}
