/*
 * Passes what a drive row knows on to the shared icon chooser; the node's name serves as the app's
 * name too.
 */
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { driveItemIcon } from "#shared/runtime/ground/icons/drive-item-icon.ts";

export function rowIcon({ flags, hasChildren, isExpanded, node }: DriveFlatRow) {
  const { item, name } = node;
  return driveItemIcon({
    ...flags,
    name,
    type: item.type,
    appId: item.id,
    appName: name,
    hasChildren,
    isExpanded,
  });
}
