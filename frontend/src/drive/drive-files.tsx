import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { DriveTree } from "#shared/runtime/drive/tree/drive-tree.ts";
import { TreeEmptyState } from "../components/tree/tree-panel.tsx";
import { runtime } from "../runtime.ts";
import { DriveList } from "./drive-list.ts";
import { DriveTreeView } from "./drive-tree-view.tsx";
import { LoadingFiles } from "./loading-files.tsx";
import { TrashFiles } from "./trash/trash-files.tsx";

/** The files of the open space. */
export const DriveFiles = observer(function DriveFiles() {
  const { drive, session, space } = runtime;
  const { currentSpaceId } = space;
  if (!currentSpaceId) return <TreeEmptyState>{t`Your files and apps live here.`}</TreeEmptyState>;
  if (!session.canAccessApp) return <TreeEmptyState>{t`Log in to view files`}</TreeEmptyState>;
  if (!drive.tree || drive.tree.isLoading) {
    return <LoadingFiles />;
  }
  const Files = drive.tree.trash.isOpen ? TrashFiles : Tree;
  return <Files key={currentSpaceId} tree={drive.tree} />;
});

function Tree({ tree }: { tree: DriveTree }) {
  const [list] = useState(() => new DriveList(tree, tree.commands));
  return <DriveTreeView list={list} />;
}
