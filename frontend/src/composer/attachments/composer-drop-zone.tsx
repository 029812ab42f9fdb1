/*
 * Wraps a page so that files and drive rows can be dropped anywhere on it, with a cover shown
 * meanwhile. Capture handlers feed useDragOver, which decides whether the cover shows and with
 * which text. The bubbling handlers claim the drag through take, and onDrop then sends it to the
 * mention callback or to takeDroppedFiles.
 */
import { t } from "@lingui/core/macro";
import { UploadSimpleIcon } from "@phosphor-icons/react/UploadSimple";
import type { DragEvent, ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import {
  DRIVE_ITEM_DRAG_TYPE,
  getDragDropManager,
} from "../../components/drag/drag-drop-manager.ts";
import { hasFileDrag } from "../../components/drag/file-drag.ts";
import { tint } from "../../components/tokens/colors.ts";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { takeDroppedFiles } from "./dropped-files.ts";
import { useDragOver } from "./use-drag-over.ts";

const Zone = styled.div`
  position: relative;
  display: flex;
  flex: 1;
  flex-direction: column;
  width: 100%;
  min-width: 0;
  height: 100%;
  min-height: 0;
`;

const grow = keyframes`from { transform: scale(0.9); }`;

/**
 * Lets the pointer through: otherwise the cover would itself be entered as it appears, and become
 * the target of the drag.
 */
const Cover = styled.div`
  position: absolute;
  inset: 0;
  z-index: 100;
  display: grid;
  place-content: center;
  background: ${tint("--bg-main", 0.7)};
  backdrop-filter: blur(8px);
  pointer-events: none;
  animation: ${fadeIn} 0.15s ease-out;
`;

const Centre = styled.div`
  display: grid;
  justify-items: center;
  gap: ${spacing.xl}px;
  color: var(--text-primary);
  font-size: 18px;
  font-weight: 500;
  animation: ${grow} 0.2s ease-out;
`;

const Circle = styled.div`
  display: grid;
  place-content: center;
  width: 80px;
  height: 80px;
  border-radius: 50%;
  background: ${tint("--blue", 0.15)};
  color: var(--blue);
`;

interface ComposerDropZoneProps {
  onFilesDropped(files: File[]): void;
  /**
   * Without it, rows of the drive are not taken here.
   */
  onDriveItemsDropped?(keys: string[]): void;
  onError?(message: string): void;
  /**
   * Files are then swallowed without being passed on, while drags of rows are left to other
   * handlers.
   */
  disabled?: boolean;
  children: ReactNode;
}

/** Lies around a page with a composer, and takes files to attach and rows of the drive to mention. */
export function ComposerDropZone(props: ComposerDropZoneProps) {
  const { onFilesDropped, onDriveItemsDropped, onError, disabled, children } = props;
  const dragOver = useDragOver<"files" | "row">();

  // The one test for rows, used for the cover, for claiming the drag and for the drop. It gives
  // null when nobody wants rows or the zone is disabled.
  const rowOf = ({ dataTransfer }: DragEvent) => {
    const item = getDragDropManager().itemOf(dataTransfer);
    return item?.type === DRIVE_ITEM_DRAG_TYPE && onDriveItemsDropped && !disabled ? item : null;
  };

  /** Files are taken even while disabled: the browser would open them in place of the page. */
  const take = (event: DragEvent) => {
    const kind = hasFileDrag(event.dataTransfer) ? "files" : rowOf(event) && "row";
    if (!kind) return null;
    // A browser sends no drop to an element whose dragover was not prevented, so this has to run
    // on every dragover and not just on the drop.
    event.preventDefault();
    event.stopPropagation();
    return disabled ? null : kind;
  };

  const onDrop = (event: DragEvent) => {
    // Covers two cases: a drag that is not for this zone, which passes on untouched, and files
    // over a disabled zone, whose default has already been prevented.
    if (!take(event)) return;
    const row = rowOf(event);
    if (row) return onDriveItemsDropped?.(row.keys());
    takeDroppedFiles(event.dataTransfer, onFilesDropped, onError);
  };

  return (
    <Zone
      // The box of the composer keeps the events of files to itself, and would leave the count uneven.
      onDragEnterCapture={(event) => {
        // Other drags are not counted here, yet their leaving is still reported; useDragOver keeps
        // its count from going below 0.
        if (rowOf(event)) dragOver.enter("row");
        else if (hasFileDrag(event.dataTransfer) && !disabled) dragOver.enter("files");
      }}
      onDragLeaveCapture={dragOver.leave}
      onDragEnter={take}
      onDragOver={take}
      onDrop={onDrop}
    >
      {children}
      {dragOver.kind && (
        <Cover>
          <Centre>
            <Circle>
              <UploadSimpleIcon size={36} />
            </Circle>
            {dragOver.kind === "row" ? t`Drop to mention` : t`Drop to upload`}
          </Centre>
        </Cover>
      )}
    </Zone>
  );
}
