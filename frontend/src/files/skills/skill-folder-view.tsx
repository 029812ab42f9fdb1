/*
 * Lists the files of a skill's folder as a drive tree with a menu for new entries. A SkillFolder
 * holds the state: loading, rows, dragging and the question on a drop. A DriveList wraps it with
 * its commands for the tree view and the menu. Both are made once per mount and live as long as
 * the view, which opens the folder after mounting and closes it on leaving.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useEffect, useState } from "react";
import styled from "styled-components";
import type { FsPlace } from "#shared/runtime/files/drive/node-keys.ts";
import { SkillFolder } from "#shared/runtime/files/drive/skill-folder/skill-folder.ts";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import {
  TreeEmptyState,
  TreeLoadingState,
  TreePanelHeaderButton,
} from "../../components/tree/tree-panel.tsx";
import { DragPreview } from "../../drive/dragging/drag-preview.tsx";
import { DropQuestionHost } from "../../drive/dragging/drop-question-host.tsx";
import { DriveList } from "../../drive/drive-list.ts";
import { DriveTreeView } from "../../drive/drive-tree-view.tsx";
import { runtime } from "../../runtime.ts";
import { PlainSectionHeader } from "./panel-section-header.tsx";

/** The rows scroll by themselves. In a low page they keep room for a few, and the sidebar scrolls. */
const Section = styled.section`
  display: flex;
  container-type: inline-size;
  flex: 1 0 148px;
  flex-direction: column;
  min-height: 0;
`;

interface SkillFolderViewProps {
  place: FsPlace;
  /** Of the open SKILL.md. */
  filePath: string;
}

/** The files that a skill brings along. */
export const SkillFolderView = observer(function SkillFolderView(props: SkillFolderViewProps) {
  const { place, filePath } = props;
  // The cast relies on the tree having been opened before this view is rendered. Place and path
  // are read on the first render alone, so the parent has to change the key for another folder.
  const [folder] = useState(
    () => new SkillFolder(runtime, runtime.drive.tree as DriveTree, place, filePath),
  );
  const [list] = useState(() => new DriveList(folder, folder.commands));
  useEffect(() => {
    folder.open();
    return () => folder.close();
  }, [folder]);

  // Hangs the menu from the lower left corner of the button: with left 200 and bottom 34 it opens
  // at x 200, y 34. currentTarget is the button even when the click lands on the icon.
  const showMenu = ({ currentTarget }: MouseEvent) => {
    const { left, bottom } = currentTarget.getBoundingClientRect();
    list.showCreateMenu({ x: left, y: bottom });
  };
  // The tree view stays mounted with no rows, below the empty text, and is left out just while
  // loading.
  return (
    <Section aria-label={t`Files`}>
      <PlainSectionHeader>
        {t`Files`}
        <TreePanelHeaderButton
          aria-label={t`New`}
          aria-haspopup="menu"
          tabIndex={0}
          disabled={folder.isLoading}
          onClick={showMenu}
        >
          <PlusIcon size={14} />
        </TreePanelHeaderButton>
      </PlainSectionHeader>
      {folder.isLoading ? (
        <TreeLoadingState role="status">
          <SpinnerRing size={14} />
          {t`Loading…`}
        </TreeLoadingState>
      ) : (
        <>
          {folder.rows.length === 0 && <TreeEmptyState>{t`No files`}</TreeEmptyState>}
          <DriveTreeView list={list} label={t`Files of the skill`} />
        </>
      )}
      <DragPreview dragging={folder.dragging} />
      <DropQuestionHost question={folder.dropQuestion} />
    </Section>
  );
});
