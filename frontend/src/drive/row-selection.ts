import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import type { DriveList } from "./drive-list.ts";

/** What a row's box shows of the selection. Only the rows that this changes are drawn again. */
export function selectionOf({ key }: DriveFlatRow, { selection, cursorElementId }: DriveList) {
  const selected = narrowed(() => selection.isSelected(key));
  const isCursor = narrowed(() => selection.cursorKey === key);
  return {
    id: isCursor ? cursorElementId : undefined,
    "data-cursor": isCursor || undefined,
    "aria-selected": selected,
    selected,
    prevSelected: selected && narrowed(() => selection.isPrevSelected(key)),
    nextSelected: selected && narrowed(() => selection.isNextSelected(key)),
  };
}
