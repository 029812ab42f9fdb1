/*
 * Sorts a row of the drive's tree into one category, going by nothing but the traits it is given.
 * The checks run from the most overriding trait to the plainest and the first match wins, so their
 * order is part of the result: a trashed app is a trash item, whatever else it is.
 */
import type { DriveItemType, DriveNodeType } from "../drive-items.ts";

/** Every row of the tree is of one kind, and that alone decides what the row allows. */
export type DriveNodeCategory =
  | "drive:folder"
  | "drive:app"
  | "drive:app:published"
  | "drive:app:skill"
  | "drive:skill"
  | "drive:app:source"
  | "drive:app:folder"
  | "drive:app:file"
  | "drive:mount"
  | "drive:mount:git"
  | "drive:mount:error"
  | "drive:mount:folder"
  | "drive:mount:file"
  | "drive:storage"
  | "drive:storage:managed"
  | "drive:storage:folder"
  | "drive:storage:file"
  | "trash:item";

export interface DriveNodeTraits {
  type?: DriveNodeType;
  componentTypes?: readonly string[];
  /** Of the item that it lies in. */
  containerType?: DriveItemType;
  isFsEntry?: boolean;
  isFsDir?: boolean;
  isSource?: boolean;
  isTrashed?: boolean;
  isPublished?: boolean;
  isManaged?: boolean;
  isGitBacked?: boolean;
  hasGitError?: boolean;
}

export function classifyDriveNode(traits: DriveNodeTraits): DriveNodeCategory {
  const { type, containerType } = traits;
  if (traits.isTrashed) return "trash:item";
  if (traits.isSource) return "drive:app:source";
  // Items inside others too, such as the draft of an app.
  if (traits.isFsEntry || containerType) {
    // Only a missing isFsDir falls back to the type; an explicit false makes it a file even when
    // the type is "folder".
    const isDir = traits.isFsDir ?? type === "folder";
    // Whatever is neither mount nor storage counts as an app, even no container at all: isFsEntry
    // and isFsDir alone give "drive:app:folder".
    const container =
      containerType === "mount" || containerType === "storage" ? containerType : "app";
    return `drive:${container}:${isDir ? "folder" : "file"}`;
  }
  if (type === "skill") return "drive:skill";
  if (type === "mount") {
    if (traits.hasGitError) return "drive:mount:error";
    return traits.isGitBacked ? "drive:mount:git" : "drive:mount";
  }
  if (type === "storage") return traits.isManaged ? "drive:storage:managed" : "drive:storage";
  if (type === "app") {
    const { componentTypes = [] } = traits;
    // Just one component, and that a skill, makes a skill app, published or not. An empty list or
    // a second component leads on to the published check.
    if (componentTypes.length === 1 && componentTypes[0] === "skill") return "drive:app:skill";
    return traits.isPublished ? "drive:app:published" : "drive:app";
  }
  // A missing type ends here too, so empty traits give a folder.
  return "drive:folder";
}
