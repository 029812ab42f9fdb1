/*
 * Lists the deleted items and follows them while it is shown. Without rows, the state of the files
 * decides between the empty trash, the loading view and a notice that they can't be shown. With
 * rows the tree is drawn, also after a failure.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type Ref, useEffect, useImperativeHandle, useState } from "react";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { TreeEmptyState } from "../../components/tree/tree-panel.tsx";
import { DriveList } from "../drive-list.ts";
import { DriveTreeView } from "../drive-tree-view.tsx";
import { LoadingFiles } from "../loading-files.tsx";

/** What can still be brought back. */
export const TrashFiles = observer(function TrashFiles({
  tree,
  listRef,
}: {
  tree: DriveTree;
  listRef: Ref<DriveList>;
}) {
  const { commands, trash } = tree;
  const [list] = useState(
    () =>
      new DriveList(trash, {
        // Opening does nothing in the trash; the other three go to the commands of the drive, with
        // commands kept as their this.
        open() {},
        menuOf: (...rows) => commands.menuOf(...rows),
        moveInto: (...drop) => commands.moveInto(...drop),
        takeFiles: (...drop) => commands.takeFiles(...drop),
      }),
  );
  // Gives the parent the list itself through its ref, not an element.
  useImperativeHandle(listRef, () => list, [list]);
  const { files, rows } = trash;
  // Has to stand before the returns below, as hooks must run at every render. What follow returns
  // is handed to React as the cleanup.
  useEffect(() => files.follow(), [files]);
  // isKnown tells a trash that is empty from one whose files have not come yet.
  if (rows.length === 0 && files.isKnown) {
    return <TreeEmptyState>{t`Trash is empty`}</TreeEmptyState>;
  }
  if (rows.length === 0 && !files.hasFailed) return <LoadingFiles />;
  return (
    <>
      {files.hasFailed && !files.isKnown && (
        <TreeEmptyState role="status">{t`Deleted files can't be shown right now`}</TreeEmptyState>
      )}
      <DriveTreeView list={list} label={t`Trash`} />
    </>
  );
});
