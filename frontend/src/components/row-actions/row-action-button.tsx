import styled, { css } from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { sidebarActionOverhang, sidebarActionSize } from "../tokens/sidebar-metrics.ts";

/** A row with this class shows its actions while the pointer is over it. */
export const rowActionsHostClass = "row-actions-host";

const rowAction = css`
  display: none;
  flex: none;
  align-items: center;
  justify-content: center;
  width: ${sidebarActionSize}px;
  height: ${sidebarActionSize}px;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  opacity: 0.8;
  transition: color 120ms, opacity 120ms;
  ${smoothCorners("var(--radius-sm)")}

  .${rowActionsHostClass}:hover & {
    display: flex;
  }

  &:hover:not(:disabled) {
    color: var(--text-primary);
    opacity: 1;
  }
`;

/** Undoes the overhang of the action before, so that the two stand flush. */
const afterAction = css`
  margin-left: ${sidebarActionOverhang}px;
`;

/** The first action of a row stands at its right end, and its glyph in line with the icon column. */
export const RowActionButton = styled.button.attrs({ type: "button", tabIndex: -1 })`
  ${rowAction}
  margin-left: auto;
  margin-right: -${sidebarActionOverhang}px;

  & + & {
    ${afterAction}
  }
`;

/** Opens a row's menu, and stays in sight while that is open. */
export const RowMenuButton = styled.button.attrs({ type: "button", tabIndex: -1 })`
  ${rowAction}
  margin-left: auto;

  .${rowActionsHostClass}:hover ${RowActionButton} + &,
  & + ${RowActionButton} {
    ${afterAction}
  }

  &:not(:last-child) {
    margin-right: -${sidebarActionOverhang}px;
  }

  &[aria-expanded="true"] {
    display: flex;
    background: var(--bg-active);
  }
`;
