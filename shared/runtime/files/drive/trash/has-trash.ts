import type { RowTree } from "../tree/row-tree.ts";

/** Whether files that are deleted in a container can come back. A folder of a device has no trash. */
export function hasTrash({ items }: Pick<RowTree, "items">, containerId?: string): boolean {
  return !items.items.find(({ id }) => id === containerId)?.mountPath;
}
