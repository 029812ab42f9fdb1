/*
 * Decides what stands in the place of the drive's files: a hint when no space is open, a hint to
 * log in, the loading state, or else the trash or the tree. The checks run in that order, so the
 * later ones can count on a space and a session with access. The DriveList of the tree is handed
 * up through listRef.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type Ref, useImperativeHandle, useState } from "react";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { TreeEmptyState } from "../components/tree/tree-panel.tsx";
import { runtime } from "../runtime.ts";
import { DriveList } from "./drive-list.ts";
import { DriveTreeView } from "./drive-tree-view.tsx";
import { LoadingFiles } from "./loading-files.tsx";
import { TrashFiles } from "./trash/trash-files.tsx";
import { TrashZone } from "./trash/trash-zone.tsx";

/** The files of the open space. */
export const DriveFiles = observer(function DriveFiles({ listRef }: { listRef: Ref<DriveList> }) {
  const { drive, session, space } = runtime;
  const { currentSpaceId } = space;
  if (!currentSpaceId) return <TreeEmptyState>{t`Your files and apps live here.`}</TreeEmptyState>;
  if (!session.canAccessApp) return <TreeEmptyState>{t`Log in to view files`}</TreeEmptyState>;
  if (!drive.tree || drive.tree.isLoading) {
    return <LoadingFiles />;
  }
  // The key on it mounts the view anew when the space changes.
  const Files = drive.tree.trash.isOpen ? TrashFiles : Tree;
  return (
    <>
      <TrashZone tree={drive.tree} />
      <Files key={currentSpaceId} tree={drive.tree} listRef={listRef} />
    </>
  );
});

function Tree({ tree, listRef }: { tree: DriveTree; listRef: Ref<DriveList> }) {
  // Made once per mount and bound to the tree of that moment.
  const [list] = useState(() => new DriveList(tree, tree.commands));
  useImperativeHandle(listRef, () => list, [list]);
  return <DriveTreeView list={list} />;
}
