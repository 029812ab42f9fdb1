/*
 * Shows a drop zone for as long as the drag state names one, and moves the dragged rows there on a
 * drop. That one value switches the zone on, picks its icon and text, and is the destination given
 * to the command. Hovering is reported to the shared drag state, whose target comes back through
 * the observer as the highlight.
 */
import { t } from "@lingui/core/macro";
import { ArrowUUpLeftIcon } from "@phosphor-icons/react/ArrowUUpLeft";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { observer } from "mobx-react-lite";
import type { DragEvent } from "react";
import styled from "styled-components";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { dropHighlight } from "../../components/tree/tree-row-container.tsx";

/** Takes no room, so that no row moves under the pointer that has just picked it up. */
const Place = styled.div`
  position: relative;
  z-index: 1;
`;

/** Covers the title of the tab. */
const Zone = styled.div`
  position: absolute;
  inset: auto ${sidebarPillGutter}px ${spacing.sm}px;
  display: flex;
  align-items: center;
  justify-content: center;
  gap: ${spacing.sm}px;
  height: 34px;
  border: 1px dashed var(--border-visible);
  background: var(--bg-sidebar);
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  animation: ${fadeIn} 150ms;
  -webkit-app-region: no-drag;
  ${smoothCorners("var(--radius-md)")}

  &[data-over] {
    border-style: solid;
    background: linear-gradient(${dropHighlight} 0 0) var(--bg-sidebar);
    color: var(--text-primary);
  }
`;

/** Where rows are dropped to delete them, and those of the trash to have them back. */
export const TrashZone = observer(function TrashZone({ tree }: { tree: DriveTree }) {
  const { commands, dragging } = tree;
  // trashZone is what a drop here would mean, target is what the drag is over now; the zone lights
  // up while they are equal.
  const { target, trashZone } = dragging;
  if (!trashZone) return null;
  const onDragOver = (event: DragEvent) => {
    // Without this the browser takes the zone for a place where nothing can be dropped, and onDrop
    // never runs.
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
    dragging.hoverTrashZone();
  };
  const onDrop = (event: DragEvent) => {
    // Keeps the browser from handling the drop in its own way.
    event.preventDefault();
    // The rows are read while the drag is still on, so this stands before end. The move is not
    // awaited, and the drag ends without waiting for its result.
    void commands.moveInto(dragging.draggedRows, trashZone);
    dragging.end();
  };
  // Whatever zone is not "trash" is shown as restoring, here and in the text below.
  const Icon = trashZone === "trash" ? TrashIcon : ArrowUUpLeftIcon;
  return (
    <Place>
      <Zone
        data-drive-list
        data-over={target === trashZone || undefined}
        onDragOver={onDragOver}
        onDrop={onDrop}
      >
        <Icon size={16} />
        {trashZone === "trash" ? t`Move to Trash` : t`Restore`}
      </Zone>
    </Place>
  );
});
