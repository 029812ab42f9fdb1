import type { ComponentProps, ReactNode } from "react";
import styled, { css } from "styled-components";
import { RowMenuButton, rowActionsHostClass } from "../row-actions/row-action-button.tsx";
import { turn } from "../spinner/turn.ts";
import { tint } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import {
  sidebarIconSize,
  sidebarIndentStep,
  sidebarRowGap,
  sidebarRowInset,
} from "../tokens/sidebar-metrics.ts";

const hostHover = `.${rowActionsHostClass}:hover &`;
const smallestFont = "font-size: var(--sidebar-font-size-xs, 11px);";

const RowLine = styled.div`
  display: flex;
  align-items: center;
  gap: ${sidebarRowGap}px;
  height: var(--sidebar-row-height, 28px);
  padding: 0 ${sidebarRowInset}px;
  font-size: var(--sidebar-font-size, 13px);
  line-height: var(--sidebar-row-line, 18px);

  &[data-disabled] {
    opacity: 0.5;
    pointer-events: none;
  }
`;

interface TreeRowProps extends ComponentProps<"div"> {
  depth: number;
  disabled?: boolean;
}

export function TreeRow({ depth, disabled, style, ...rest }: TreeRowProps) {
  const paddingLeft = sidebarRowInset + sidebarIndentStep * depth;
  return (
    <RowLine {...rest} data-disabled={disabled || undefined} style={{ paddingLeft, ...style }} />
  );
}

/** The row of a tree that is indented by its guide lines. */
export const TreeSubRow = styled(RowLine)`
  user-select: none;
`;

export const TreeRowIcon = styled.span`
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: ${sidebarIconSize}px;
  height: ${sidebarIconSize}px;
  color: var(--text-muted);

  [data-load-more]:hover & {
    color: var(--text-primary);
  }
`;

const Glyph = styled.span`
  display: flex;

  ${RowLine}:hover & {
    visibility: hidden;
  }
`;

const Chevron = styled.svg`
  position: absolute;
  inset: 0;
  width: 100%;
  height: 100%;
  fill: var(--text-secondary);
  visibility: hidden;

  ${RowLine}:hover & {
    visibility: visible;
  }
`;

interface TreeFoldIconProps {
  isExpanded: boolean;
  children: ReactNode;
}

/** The icon of a row with children, which gives its place to a chevron under the pointer. */
export function TreeFoldIcon({ isExpanded, children }: TreeFoldIconProps) {
  return (
    <>
      <Glyph>{children}</Glyph>
      <Chevron viewBox={`0 0 ${sidebarIconSize} ${sidebarIconSize}`} aria-hidden>
        <path d={isExpanded ? "M5.5 6.5h7l-3.5 5z" : "M6.5 5.5v7l5-3.5z"} />
      </Chevron>
    </>
  );
}

export const TreeRowLabel = styled.span`
  display: flex;
  flex: 1;
  align-items: baseline;
  gap: 5px;
  min-width: 0;
  margin-right: ${8 - sidebarRowGap}px;
  white-space: nowrap;
`;

export const TreeRowLabelText = styled.span`
  min-width: 0;
  ${oneLine}
`;

/** Gives up its width before the name does. */
export const TreeRowSecondaryText = styled.span`
  flex: 1;
  min-width: 0;
  color: var(--text-muted);
  ${oneLine}
`;

/** Its text stands where the name stood. */
export const TreeRenameInput = styled.input`
  width: 100%;
  min-width: 0;
  height: 20px;
  margin-left: -4px;
  padding: 0 4px;
  border: 0;
  outline: none;
  background: var(--fill-subtle);
  box-shadow: inset 0 0 0 1px var(--border-visible);
  color: inherit;
  font: inherit;

  ${smoothCorners("var(--radius-md)")}

  &::selection {
    background: ${tint("--blue", 0.3)};
  }
`;

export const TreeRowTrailing = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  gap: 6px;
  margin-left: auto;
  color: var(--text-muted);
`;

const Spinning = styled.span`
  display: flex;

  svg {
    animation: ${turn} 0.8s linear infinite;
  }
`;

/** Turns the icon in it while its row is busy. */
export function TreeRowSpinner(props: ComponentProps<"span">) {
  return <Spinning {...props} data-spinning="true" />;
}

const statusTones = {
  good: css`
    border-color: ${tint("--success", 0.3)};
    color: var(--success);
  `,
  warn: css`
    border-color: ${tint("--orange", 0.3)};
    color: var(--orange);
  `,
  bad: css`
    background: ${tint("--error", 0.25)};
    color: var(--text-primary);
    font-size: 11px;
    ${smoothCorners("4px")}

    &:hover {
      background: ${tint("--error", 0.4)};
    }
  `,
};

export const TreeStatusPill = styled.span<{ $tone: keyof typeof statusTones }>`
  flex: none;
  padding: 0 6px;
  border: 1px solid transparent;
  border-radius: 9px;
  font-size: 10px;
  line-height: 14px;
  ${({ $tone }) => statusTones[$tone]}
`;

export const TreeRowHoverSlot = styled.span`
  display: inline-flex;
  flex: none;

  &:hover {
    opacity: 1;
  }
`;

const pillTones = {
  default: ["--text-primary", 0.06, 0.12],
  changes: ["--text-primary", 0.06, 0.12],
  "app-unsaved": ["--orange", 0.15, 0.25],
  "app-ready": ["--blue", 0.15, 0.25],
} as const;

/** A small button that its row offers under the pointer; while it is busy it stays in sight. */
export const TreeRowPillButton = styled.button.attrs({ type: "button" })<{
  $tone?: keyof typeof pillTones;
}>`
  display: none;
  flex: none;
  align-items: center;
  height: 18px;
  padding: 0 7px;
  border: 0;
  border-radius: 9px;
  outline: none;
  background: ${({ $tone = "default" }) => tint(pillTones[$tone][0], pillTones[$tone][1])};
  color: var(--text-primary);
  font-weight: 500;
  ${smallestFont}

  ${hostHover},
  &:disabled {
    display: inline-flex;
  }

  &:hover:enabled {
    background: ${({ $tone = "default" }) => tint(pillTones[$tone][0], pillTones[$tone][2])};
  }

  &:disabled {
    color: var(--text-muted);
  }
`;

export const TreeRowPillLabel = styled.span`
  max-width: 82px;
  ${oneLine}
`;

/** Takes the place of the trailing group before it while the pointer is over the row. */
export const TreeRowMenuButton = styled(RowMenuButton)`
  .${rowActionsHostClass}:hover ${TreeRowTrailing}:has(~ &) {
    display: none;
  }
`;

/** Follows the pointer while a row is dragged. */
export const TreeDragPreview = styled.div.attrs<{ "data-dnd-overlay"?: boolean }>({
  "data-dnd-overlay": true,
})`
  display: inline-flex;
  align-items: center;
  gap: 4px;
  padding: 4px 8px;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  box-shadow: var(--shadow-md);
  color: var(--text-primary);
  font-size: 12px;
  opacity: 0.85;
  pointer-events: none;
  ${smoothCorners("var(--radius-md)")}
`;
