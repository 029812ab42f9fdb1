/*
 * Holds one table that tells, for each category of row, how it may be dragged, dropped on, opened,
 * selected, renamed and deleted, and which menus it has. Kinds are built by spreading shared
 * bases, which in turn start from one that permits next to nothing. The drop rules look up both
 * the dragged row and the target here, and a drop on a row needs the consent of both entries.
 */
import { type DropConstraint, notIntoOwnSubtree, sameContainer } from "./drop-constraints.ts";
import type { DriveNodeCategory } from "./node-category.ts";

export interface DriveNodeBehavior {
  /**
   * Tested before all else in canDropDriveNode, so while it is false the dropTargets have no
   * effect.
   */
  canDrag: boolean;
  /** Rows, as `dropTargetCategory` names them, and zones. */
  dropTargets: readonly (DriveNodeCategory | "root" | "trash")[];
  /**
   * Looked up under the target's own category, not the one that dropTargetCategory maps it to. A
   * git mount counts as "drive:mount" for the dragged side, but its own list decides here.
   */
  acceptsFrom: readonly DriveNodeCategory[];
  /** The constraints of both sides must pass. */
  dropConstraints: readonly DropConstraint[];
  /** Whether files may be dragged onto it from other programs. */
  canAcceptNativeFiles: boolean;
  /** Names of actions, in the order of the menu. */
  contextMenu: readonly string[];
  /** The menu when several rows are selected. */
  batchContextMenu: readonly string[];
  canRename: boolean;
  canDelete: boolean;
  /**
   * The kinds that turn this off also set openMode to "none"; keep the two in step.
   */
  canOpen: boolean;
  canSelect: boolean;
  openMode: "expand" | "app" | "file" | "none";
}

/**
 * What a folder or a skill takes in. Files and folders from inside an app, mount or storage aren't
 * listed, so dropping "drive:storage:file" on "drive:folder" is refused.
 */
const items: readonly DriveNodeCategory[] = [
  "drive:folder",
  "drive:app",
  "drive:app:published",
  "drive:app:skill",
  "drive:mount",
  "drive:mount:git",
  "drive:mount:error",
  "trash:item",
];

/** Allows nothing; each kind says what it does allow. */
const inert: DriveNodeBehavior = {
  canDrag: false,
  dropTargets: [],
  acceptsFrom: [],
  dropConstraints: [],
  canAcceptNativeFiles: false,
  contextMenu: [],
  batchContextMenu: [],
  canRename: false,
  canDelete: false,
  canOpen: true,
  canSelect: true,
  openMode: "expand",
};

/**
 * Serves plain and published apps alike. Nothing can be dropped on either, as acceptsFrom stays
 * empty and dropTargetCategory has no entry for them.
 */
const app: DriveNodeBehavior = {
  ...inert,
  canDrag: true,
  dropTargets: ["root", "drive:folder", "trash"],
  contextMenu: ["browseDraftFiles", "openTerminal", "rename"],
  batchContextMenu: ["copyNames"],
  canRename: true,
  openMode: "app",
};

/**
 * Its entries needn't name "drive:mount" among their dropTargets, because canDropDriveNode lets an
 * entry onto the row of its own kind of container. sameContainer then keeps a file of mount m off
 * mount n; that drop is for canDropAcrossContainers to allow.
 */
const mount: DriveNodeBehavior = {
  ...inert,
  canDrag: true,
  dropTargets: ["root", "drive:folder"],
  acceptsFrom: ["drive:mount:folder", "drive:mount:file"],
  dropConstraints: [sameContainer],
  canAcceptNativeFiles: true,
};

/**
 * Can't be dragged itself. Managed storage uses this as it stands, while the plain kind adds
 * renaming and deleting to both the flags and the menu.
 */
const storage: DriveNodeBehavior = {
  ...inert,
  acceptsFrom: ["drive:storage:folder", "drive:storage:file"],
  dropConstraints: [sameContainer],
  canAcceptNativeFiles: true,
  contextMenu: ["newFile", "newFolder", "info", "copyName"],
};

/**
 * A folder inside a container. Without notIntoOwnSubtree, "a" could be dropped on "a/b". Each kind
 * that spreads this must name its own dropTargets and acceptsFrom, since the empty lists from the
 * base would refuse a drop from one folder to another.
 */
const directory: DriveNodeBehavior = {
  ...inert,
  canDrag: true,
  dropConstraints: [sameContainer, notIntoOwnSubtree],
  canAcceptNativeFiles: true,
  contextMenu: ["fsNewFile", "fsNewFolder", "fsRename", "fsCopyName"],
  canRename: true,
  canDelete: true,
};

/**
 * Nothing lies below a file, so the subtree check isn't needed. The menu is still empty here, and
 * each kind of file brings its own.
 */
const file: DriveNodeBehavior = {
  ...inert,
  canDrag: true,
  dropConstraints: [sameContainer],
  canRename: true,
  canDelete: true,
  openMode: "file",
};

/**
 * The Record type demands an entry for every category, so a new one doesn't compile until it is
 * described here. A property after a spread replaces the base's value as a whole: lists aren't
 * merged, which is why a menu that extends its base has to spread that list again, as
 * "drive:mount:folder" does.
 */
export const driveNodeBehaviors: Readonly<Record<DriveNodeCategory, DriveNodeBehavior>> = {
  "drive:folder": {
    ...inert,
    canDrag: true,
    dropTargets: ["root", "drive:folder", "drive:app:skill", "trash"],
    acceptsFrom: items,
    dropConstraints: [notIntoOwnSubtree],
    contextMenu: ["newFolder", "info", "copyName", "rename", "delete"],
    batchContextMenu: ["copyNames", "delete"],
    canRename: true,
    canDelete: true,
  },
  "drive:app": app,
  "drive:app:published": app,
  "drive:app:skill": {
    ...inert,
    canDrag: true,
    dropTargets: ["root", "drive:folder", "trash"],
    acceptsFrom: items,
    dropConstraints: [notIntoOwnSubtree],
    contextMenu: ["info", "copyName", "copyId", "rename", "delete"],
    batchContextMenu: ["copyNames", "delete"],
    canRename: true,
    canDelete: true,
    openMode: "file",
  },
  "drive:skill": {
    ...inert,
    contextMenu: ["rename", "delete"],
    batchContextMenu: ["delete"],
    canRename: true,
    canDelete: true,
    openMode: "file",
  },
  "drive:app:source": {
    ...inert,
    acceptsFrom: ["drive:app:folder", "drive:app:file"],
    dropConstraints: [sameContainer, notIntoOwnSubtree],
    contextMenu: ["info"],
    canSelect: false,
  },
  "drive:app:folder": {
    ...directory,
    dropTargets: ["drive:app:folder"],
    acceptsFrom: ["drive:app:folder", "drive:app:file"],
  },
  "drive:app:file": {
    ...file,
    dropTargets: ["drive:app:folder"],
    contextMenu: ["fsNewFile", "fsNewFolder", "fsRename", "fsCopyName"],
  },
  "drive:mount": {
    ...mount,
    contextMenu: [
      "fsNewFile",
      "fsNewFolder",
      "openTerminal",
      "info",
      "mountResync",
      "mountOpenFinder",
      "copyName",
      "mountUnmount",
    ],
  },
  "drive:mount:git": {
    ...mount,
    contextMenu: [
      "fsNewFile",
      "fsNewFolder",
      "openTerminal",
      "info",
      "gitFetch",
      "gitPull",
      "gitCommit",
      "gitPush",
      "gitBranch",
      "mountOpenFinder",
      "copyName",
      "mountUnmount",
    ],
    batchContextMenu: ["copyNames"],
  },
  "drive:mount:error": {
    ...inert,
    canDrag: true,
    dropTargets: ["root", "drive:folder", "trash"],
    contextMenu: ["info", "cloneRetry", "copyName", "mountUnmount"],
    batchContextMenu: ["copyNames", "delete"],
    canDelete: true,
    canOpen: false,
    openMode: "none",
  },
  "drive:mount:folder": {
    ...directory,
    dropTargets: ["drive:mount:folder"],
    acceptsFrom: ["drive:mount:folder", "drive:mount:file"],
    contextMenu: [...directory.contextMenu, "mountFileReveal"],
  },
  "drive:mount:file": {
    ...file,
    dropTargets: ["drive:mount:folder"],
    contextMenu: ["fsRename", "fsCopyName", "copyToDrive", "mountFileReveal"],
  },
  "drive:storage": {
    ...storage,
    contextMenu: [...storage.contextMenu, "rename", "delete"],
    canRename: true,
    canDelete: true,
  },
  "drive:storage:managed": storage,
  "drive:storage:folder": {
    ...directory,
    dropTargets: ["drive:storage", "drive:storage:folder"],
    acceptsFrom: ["drive:storage:folder", "drive:storage:file"],
  },
  "drive:storage:file": {
    ...file,
    dropTargets: ["drive:storage", "drive:storage:folder"],
    contextMenu: ["fsRename", "fsCopyName"],
  },
  "trash:item": {
    ...inert,
    canDrag: true,
    dropTargets: ["root", "drive:folder"],
    contextMenu: ["restore", "deletePermanently"],
    batchContextMenu: ["copyNames", "restore", "deletePermanently"],
    canOpen: false,
    openMode: "none",
  },
};
