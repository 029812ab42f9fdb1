/*
 * Draws the icon and name of the grabbed row at the pointer while a drag is under way. The
 * position is written straight to the element's style on each dragover, so moving the pointer
 * causes no new render.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import type { DriveDragging } from "#shared/runtime/files/drive/dragging/drive-dragging.ts";
import { DriveTypeIcon } from "../../components/icon/drive-type-icon.tsx";
import { documentLayers } from "../../components/tokens/layers.ts";
import { TreeDragPreview } from "../../components/tree/tree-row.tsx";
import { rowIcon } from "../row-icon.ts";

/**
 * Hidden until the first dragover gives a position, or it would show in the top left corner.
 * Without pointer events it can't become the drop target itself.
 */
const Follower = styled.div`
  position: fixed;
  top: 0;
  left: 0;
  z-index: ${documentLayers.dragPreview};
  visibility: hidden;
  pointer-events: none;
`;

/** The row that is dragged, at the pointer. */
export const DragPreview = observer(function DragPreview({
  dragging,
}: {
  dragging: DriveDragging;
}) {
  const { grabbed } = dragging;
  const follower = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!grabbed) return;
    const follow = ({ clientX, clientY }: DragEvent) => {
      if (!follower.current) return;
      follower.current.style.visibility = "visible";
      follower.current.style.transform = `translate(${clientX}px, ${clientY}px)`;
    };
    // Listens in the capture phase, because the rows stop dragover from bubbling up to the window.
    window.addEventListener("dragover", follow, true);
    return () => window.removeEventListener("dragover", follow, true);
  }, [grabbed]);

  if (!grabbed) return null;
  return createPortal(
    <Follower ref={follower}>
      <TreeDragPreview>
        <DriveTypeIcon icon={rowIcon(grabbed)} size={16} />
        {grabbed.node.name}
      </TreeDragPreview>
    </Follower>,
    document.body,
  );
});
