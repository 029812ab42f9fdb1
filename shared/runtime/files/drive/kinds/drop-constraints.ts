import type { DriveNodeCategory } from "./node-category.ts";

/** One side of a drag. */
export interface DropEndpoint {
  category: DriveNodeCategory;
  /** The container of an entry, else the item itself. */
  containerId?: string;
  path?: string;
  /** Of a target: the empty area of the tree, the trash, or a row. */
  zone?: "root" | "trash" | "row";
}

export type DropConstraint = (dragged: DropEndpoint, target: DropEndpoint) => boolean;

export const sameContainer: DropConstraint = (dragged, target) =>
  dragged.containerId !== undefined && dragged.containerId === target.containerId;

export const notIntoOwnSubtree: DropConstraint = (dragged, target) => {
  if (!dragged.path || !target.path) return true;
  const [from, to] = [dragged.path, target.path].map((path) => path.replace(/\/+$/, ""));
  return to !== from && !to?.startsWith(`${from}/`);
};
