import type { DropEndpoint } from "./drop-constraints.ts";
import { driveNodeBehaviors } from "./node-behaviors.ts";
import type { DriveNodeCategory } from "./node-category.ts";

/** What a drop on a row of this kind counts as; kinds that are missing take none. */
const targetCategories: Partial<Record<DriveNodeCategory, DriveNodeCategory>> = {
  "drive:folder": "drive:folder",
  "drive:app:skill": "drive:app:skill",
  "drive:app:source": "drive:app:source",
  "drive:app:folder": "drive:app:folder",
  "drive:mount": "drive:mount",
  "drive:mount:git": "drive:mount",
  "drive:mount:folder": "drive:mount:folder",
  "drive:storage": "drive:storage",
  "drive:storage:managed": "drive:storage",
  "drive:storage:folder": "drive:storage:folder",
};

export function dropTargetCategory(category: DriveNodeCategory): DriveNodeCategory | null {
  return targetCategories[category] ?? null;
}

/** Whether a row may be dropped within its container, or where items lie. */
export function canDropDriveNode(dragged: DropEndpoint, target: DropEndpoint): boolean {
  const source = driveNodeBehaviors[dragged.category];
  if (!source.canDrag) return false;
  if (target.zone === "root" || target.zone === "trash") {
    return source.dropTargets.includes(target.zone);
  }
  const category = dropTargetCategory(target.category);
  if (!category) return false;
  const isOwnContainer = category === containerCategoryOf(dragged.category);
  if (!isOwnContainer && !source.dropTargets.includes(category)) return false;
  const { acceptsFrom, dropConstraints } = driveNodeBehaviors[target.category];
  return (
    acceptsFrom.includes(dragged.category) &&
    [...source.dropConstraints, ...dropConstraints].every((passes) => passes(dragged, target))
  );
}

/** Whether an entry may be copied or moved into another container by dropping it there. */
export function canDropAcrossContainers(dragged: DropEndpoint, target: DropEndpoint): boolean {
  if (!dragged.containerId || !target.containerId) return false;
  const isEntry = /^drive:(app|mount|storage):(folder|file)$/.test(dragged.category);
  const category = dropTargetCategory(target.category);
  const isInContainer =
    category !== null && !["drive:folder", "drive:app:skill"].includes(category);
  return dragged.containerId !== target.containerId && isEntry && isInContainer;
}

/** The kind of row that stands for the container of such an entry. */
function containerCategoryOf(category: DriveNodeCategory): DriveNodeCategory | null {
  const [, container, kind] = category.split(":");
  if (!kind) return null;
  if (container === "app") return "drive:app:source";
  return container === "mount" || container === "storage" ? `drive:${container}` : null;
}
