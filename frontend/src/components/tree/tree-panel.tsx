import type { ComponentProps } from "react";
import styled, { css } from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import {
  sidebarActionOverhang,
  sidebarActionSize,
  sidebarListBottomPadding,
  sidebarPillGutter,
  sidebarRowInset,
  sidebarSectionTitleColor,
} from "../tokens/sidebar-metrics.ts";
import { dropHighlight } from "./tree-row-container.tsx";

export const TreePanel = styled.div`
  display: flex;
  flex-direction: column;
  height: 100%;
  overflow: hidden;
`;

export const TreePanelHeader = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  min-height: 36px;
  padding: 0 ${sidebarPillGutter + sidebarRowInset}px;
`;

export const TreePanelTitle = styled.div`
  color: ${sidebarSectionTitleColor};
  font-size: var(--sidebar-font-size, 13px);
  font-weight: 400;
`;

export const TreePanelHeaderActions = styled.div`
  display: flex;
  gap: 6px;
  margin-right: -${sidebarActionOverhang}px;
`;

const HeaderButton = styled.button`
  display: flex;
  align-items: center;
  justify-content: center;
  width: ${sidebarActionSize}px;
  height: ${sidebarActionSize}px;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  ${smoothCorners("var(--radius-sm)")}

  &:hover:enabled,
  &[data-active] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &:focus-visible {
    box-shadow: inset 0 0 0 1px var(--accent);
  }

  &:disabled {
    opacity: 0.5;
  }
`;

export function TreePanelHeaderButton({
  active,
  ...rest
}: ComponentProps<"button"> & { active?: boolean }) {
  return <HeaderButton type="button" tabIndex={-1} data-active={active || undefined} {...rest} />;
}

export const TreePanelScroll = styled.div`
  flex: 1;
  min-height: 0;
  padding-bottom: ${sidebarListBottomPadding}px;
  overflow: hidden auto;
  overscroll-behavior: contain;
`;

export const TreeBody = styled.div<{ $isRootDropZone?: boolean }>`
  display: flex;
  flex-direction: column;
  min-height: 100%;
  ${({ $isRootDropZone }) => $isRootDropZone && `background: ${dropHighlight};`}
`;

/** As high as all rows of a virtual list. */
export const TreeVirtualSizer = styled.div`
  position: relative;
`;

/** Holds the rows that are drawn. */
export const TreeVirtualWindow = styled.div`
  position: absolute;
  top: 0;
  left: 0;
  width: 100%;
`;

export const TreeStickyLayer = styled.div`
  position: absolute;
  inset: 0;
  z-index: 5;
  pointer-events: none;
`;

export const TreeStickyGroup = styled.div`
  position: relative;
`;

const StickyRow = styled.div`
  position: sticky;
  background: var(--bg-sidebar);
  pointer-events: auto;
`;

interface TreeStickyRowProps extends ComponentProps<"div"> {
  stickyTop: number;
  rowHeight: number;
}

/** An ancestor of the rows in sight, kept at the top; the outer lie above the inner. */
export function TreeStickyRow({ stickyTop, rowHeight, style, ...rest }: TreeStickyRowProps) {
  const zIndex = 8 - Math.floor(stickyTop / rowHeight);
  return <StickyRow {...rest} style={{ top: stickyTop, height: rowHeight, zIndex, ...style }} />;
}

const stateText = css`
  display: flex;
  align-items: center;
  justify-content: center;
  padding: 24px;
  color: var(--text-muted);
`;

export const TreeEmptyState = styled.div`
  flex-direction: column;
  gap: 6px;
  font-size: var(--sidebar-font-size, 13px);
  text-align: center;
  ${stateText}
`;

export const TreeLoadingState = styled.div`
  gap: 8px;
  font-size: var(--sidebar-font-size-sm, 12px);
  ${stateText}
`;
