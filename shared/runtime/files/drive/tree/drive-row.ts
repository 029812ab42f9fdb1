import type { FsNodeState } from "../availability.ts";
import type { DriveItem, DriveNodeType } from "../drive-items.ts";

/** An item of the drive, an entry of a container, or the end of a directory that has more. */
export interface DriveTreeNode extends FsNodeState {
  /** Of an entry, that of `fsNodeKey`; else the item's id, or one that begins with `LOAD_MORE_KEY_PREFIX`. */
  key: string;
  name: string;
  /** Of an entry, relative to its container. */
  fullPath: string;
  type: DriveNodeType;
  item: DriveItem;
}

export interface DriveNodeFlags {
  /** A file or folder in a container, and no item itself. */
  isFsEntry: boolean;
  isFolder: boolean;
  isSkillFolder: boolean;
  isStandaloneSkill: boolean;
  isPureSkillApp: boolean;
  isSkill: boolean;
  isMount: boolean;
  isGitBacked: boolean;
  isStorage: boolean;
  isBrowsingApp: boolean;
  isPublishedApp: boolean;
  isDraftApp: boolean;
  canOpenBuild: boolean;
  /** It can be opened and closed. */
  isContainer: boolean;
}

/** A row of the tree as it is drawn. It stays the same object until something in it changes. */
export interface DriveFlatRow {
  key: string;
  node: DriveTreeNode;
  /** 0 at the top. */
  depth: number;
  isExpanded: boolean;
  hasChildren: boolean;
  /** A row that shows only because the user asked for hidden files. */
  isHidden: boolean;
  subtitle?: string;
  parentKey?: string;
  isFirst: boolean;
  isLast: boolean;
  /** For the guide lines: whether each row above it in the tree is the last of its level, the top one first. */
  ancestorIsLast: readonly boolean[];
  flags: DriveNodeFlags;
}
