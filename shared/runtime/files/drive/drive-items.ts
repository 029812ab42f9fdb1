import { t } from "@lingui/core/macro";
import type { GitOperation } from "../../../types/changed-files.ts";

export type DriveItemType = "app" | "folder" | "mount" | "storage";
/** "file" is an entry of a container, "skill" one that belongs to no app. */
export type DriveNodeType = DriveItemType | "file" | "skill";

type Maybe<Value> = Value | null | undefined;

/** A row of the drive with its columns in camel case, or an entry of a container in the same form. */
export interface DriveItem {
  id: string;
  type: DriveNodeType;
  name: string;
  path: string;
  /** Ends with "/"; empty at the top. */
  parentPath: string;
  parentDriveItemId?: string | null;
  /** Of the item that it lies in. */
  containerType?: DriveItemType;
  size?: number | null;
  createdAt?: number | null;
  updatedAt?: number | null;
  branch?: string | null;
  repoUrl?: string | null;
  mountPath?: string | null;
  computerId?: string | null;
  checkoutComputerId?: string | null;
  checkoutPath?: string | null;
  /** "present", or "missing" when the repository is gone. */
  appRepoStatus?: string | null;
  appPublishedAt?: number | null;
  appIsPublic?: boolean;
  /** Of an app. */
  componentTypes?: readonly string[];
  /** The storage is the service's own. */
  isManaged?: boolean;
  /** Why the last sync of a mount has failed. */
  syncError?: string | null;
  uncommittedCount?: number;
  /** Of a repository: the changed files as JSON. */
  uncommittedFiles?: string | null;
  /** What the repository is in the middle of. */
  gitOperation?: GitOperation | null;
  commitsAhead?: number;
  commitsBehind?: number;
  /** When it went into the trash. */
  deletedAt?: number | null;
}

export function isPublishedApp(item: Maybe<DriveItem>): boolean {
  return item?.type === "app" && item.appRepoStatus === "present" && Boolean(item.appPublishedAt);
}

export function canOpenBuild(item: Maybe<DriveItem>): boolean {
  return item?.type === "app" && !item.parentDriveItemId && item.appRepoStatus === "present";
}

/** Whether the tree shows its files; of apps only those that the user chose to browse, and pure skills. */
export function isBrowsableContainer(
  item: Maybe<DriveItem>,
  browsingIds: ReadonlySet<string>,
): boolean {
  if (item?.type !== "app") return item?.type === "storage" || item?.type === "mount";
  const { componentTypes = [] } = item;
  const isPureSkill = componentTypes.length === 1 && componentTypes[0] === "skill";
  return isPureSkill || browsingIds.has(item.id);
}

export function isContainerItem(item: Maybe<{ type: string }>): boolean {
  return item != null && item.type !== "file" && item.type !== "skill";
}

export function isGitBackedMount(item: Maybe<DriveItem>): boolean {
  return item?.type === "mount" && Boolean(item.repoUrl || item.branch);
}

/** The service names the storage that every space has; all other names are the users' own. */
export function shownItemName(type: unknown, name: string): string {
  return type === "storage" && name === "Files" ? t`Files` : name;
}

/** The branch of which a container's listings are. */
export function driveItemBranch({ type, branch }: Pick<DriveItem, "type" | "branch">): string {
  if (type === "storage") return "";
  return branch || (type === "mount" ? "" : "main");
}

/** What "Couldn't reach …" names. */
export function containerSourceKind(item: Maybe<DriveItem>): "storage" | "server" | "computer" {
  const type = item?.containerType ?? item?.type;
  if (type === "storage") return "storage";
  return type === "mount" ? "server" : "computer";
}

/** What tools keep beside the user's work; it shows only when the user asks for hidden files. */
export function isHiddenFsName(name: Maybe<string>): boolean {
  return Boolean(name) && (name?.startsWith(".") || name === "node_modules");
}
