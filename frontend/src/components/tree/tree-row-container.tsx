import type { ComponentProps } from "react";
import styled from "styled-components";
import { rowActionsHostClass } from "../row-actions/row-action-button.tsx";
import { iconColors } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { sidebarPillGutter } from "../tokens/sidebar-metrics.ts";

/** Marks where what is dragged would land. */
export const dropHighlight = iconColors.blueBg;

// Later rules win. All looks hang on attributes, so that a list of thousands of rows has one class.
const Container = styled.div`
  --row-top: var(--radius-md);
  --row-bottom: var(--radius-md);
  margin: 0 ${sidebarPillGutter}px;
  overflow: hidden;
  outline: none;
  color: var(--text-secondary);
  ${smoothCorners("var(--row-top) var(--row-top) var(--row-bottom) var(--row-bottom)")}

  &[data-uploading] {
    opacity: 0.5;
    pointer-events: none;
  }

  &[data-hidden-entry] {
    opacity: 0.45;
  }

  &[data-dragging] {
    opacity: 0.4;
  }

  &:hover,
  &[data-context-target] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &:focus-visible {
    background: var(--bg-elevated);
    color: var(--text-primary);
  }

  &[data-selected] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &[data-over] {
    background: ${dropHighlight};
  }

  /* A run of selected rows, or of rows that are dropped on, has one outline. */
  &[data-selected][data-prev-selected],
  &:is([data-dragging], [data-over])[data-prev-over] {
    --row-top: 0px;
  }

  &[data-selected][data-next-selected],
  &:is([data-dragging], [data-over])[data-next-over] {
    --row-bottom: 0px;
  }

  &[data-load-more] {
    color: var(--text-muted);
  }
`;

interface TreeRowContainerProps extends Omit<ComponentProps<"div">, "hidden"> {
  isUploading?: boolean;
  /** An entry that its owner marks as hidden. */
  hidden?: boolean;
  isDragging?: boolean;
  /** Something is dragged over this folder. */
  isOver?: boolean;
  prevOver?: boolean;
  nextOver?: boolean;
  /** Its context menu is open. */
  isContextTarget?: boolean;
  selected?: boolean;
  prevSelected?: boolean;
  nextSelected?: boolean;
}

/** The outer box of a row: its look tells selection, drag and drop and status. */
export function TreeRowContainer({
  isUploading,
  hidden,
  isDragging,
  isOver,
  prevOver,
  nextOver,
  isContextTarget,
  selected,
  prevSelected,
  nextSelected,
  className,
  ...rest
}: TreeRowContainerProps) {
  return (
    <Container
      {...rest}
      className={className ? `${rowActionsHostClass} ${className}` : rowActionsHostClass}
      data-uploading={isUploading || undefined}
      data-hidden-entry={hidden || undefined}
      data-dragging={isDragging || undefined}
      data-over={isOver || undefined}
      data-prev-over={prevOver || undefined}
      data-next-over={nextOver || undefined}
      data-context-target={isContextTarget || undefined}
      data-selected={selected || undefined}
      data-prev-selected={prevSelected || undefined}
      data-next-selected={nextSelected || undefined}
    />
  );
}
