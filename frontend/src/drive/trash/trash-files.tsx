import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { DriveTree } from "#shared/runtime/drive/tree/drive-tree.ts";
import { TreeEmptyState } from "../../components/tree/tree-panel.tsx";
import { DriveList } from "../drive-list.ts";
import { DriveTreeView } from "../drive-tree-view.tsx";

/** What can still be brought back. */
export const TrashFiles = observer(function TrashFiles({ tree }: { tree: DriveTree }) {
  const { commands, trash } = tree;
  const [list] = useState(
    () => new DriveList(trash, { open() {}, menuOf: (...rows) => commands.menuOf(...rows) }),
  );
  if (trash.rows.length === 0) return <TreeEmptyState>{t`Trash is empty`}</TreeEmptyState>;
  return <DriveTreeView list={list} label={t`Trash`} />;
});
