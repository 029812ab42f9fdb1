/*
 * Shows the contents of one folder as a tree of its own, in a box whose height follows the number
 * of rows. The list behind it is put together from two sources: rows and selection come from the
 * folder, while dragging, name field, uploads, warning and commands are those of the whole tree
 * and so are shared with it.
 */
import { observer } from "mobx-react-lite";
import { type ComponentProps, type DragEvent, useState } from "react";
import styled from "styled-components";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { runtime } from "../runtime.ts";
import { DriveList, type RowsOfDrive } from "./drive-list.ts";
import { DriveTreeView } from "./drive-tree-view.tsx";

/** What lies in a long folder scrolls by itself, so that the other pins stay near. */
const mostRows = 8;

const Box = styled.div`
  display: flex;

  &[data-drop-target] {
    box-shadow: inset 0 1.5px var(--accent);
  }

  > [role="tree"] {
    padding-bottom: 0;
    overscroll-behavior: auto;
  }

  /* A drop beside all rows means the tree below. */
  > [role="tree"][data-over] {
    background: none;
  }
`;

interface PinnedFolderProps extends ComponentProps<"div"> {
  itemId: string;
  title: string;
  isDropTarget: boolean;
}

/** A folder that stands above every tab of the sidebar, with all that lies in it. */
export const PinnedFolder = observer(function PinnedFolder(props: PinnedFolderProps) {
  // onDragStart is kept out of the rest: a drag that begins on a row bubbles up to the box and has
  // to be filtered before the caller hears of it.
  const { itemId, title, isDropTarget, onDragStart, ...rest } = props;
  // The initializer runs on the first render only, so the list outlives redraws. Another itemId
  // takes a new mount.
  const [list] = useState(() => listOf(runtime.drive.tree as DriveTree, itemId));
  // 3 rows give a box of 3 row heights, 20 rows one of 8.
  const count = Math.min(list.drive.rows.length, mostRows);
  if (count === 0) return null;
  const onRowDragStart = (event: DragEvent<HTMLDivElement>) => {
    const row = event.target instanceof Element && event.target.closest("[role=treeitem]");
    // What lies in the folder is not pinned itself.
    if (row && row.ariaLevel === "1") onDragStart?.(event);
  };
  return (
    <Box
      {...rest}
      onDragStart={onRowDragStart}
      data-drop-target={isDropTarget || undefined}
      style={{ height: `calc(${count} * var(--sidebar-row-height))` }}
    >
      <DriveTreeView list={list} label={title} />
    </Box>
  );
});

function listOf(tree: DriveTree, itemId: string): DriveList {
  const folder = tree.pinnedFolder(itemId);
  const { dragging, nameField, uploads, warning } = tree;
  const drive: RowsOfDrive = {
    // A getter, so that each read gets the folder's present rows. A plain property would keep the
    // array from when the list was made.
    get rows() {
      return folder.rows;
    },
    selection: folder.selection,
    dragging,
    nameField,
    uploads,
    warning,
    toggleExpanded: (key) => tree.toggleExpanded(key),
    loadMore: (row) => tree.loadMore(row),
  };
  return new DriveList(drive, tree.commands);
}
