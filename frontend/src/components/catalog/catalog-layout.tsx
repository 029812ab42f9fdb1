/*
 * Lays out a catalogue: titled sections, a grid that fits its columns to the width, and two-column
 * rows for long lists. In a grid item, `onClick` goes to `RowOpener`, while clicks on the item as
 * a whole go to `openRow`. The item draws the focus ring for a direct child marked
 * `data-opens-row`. The grid and the long rows share `columnGap`, so their columns stand equally
 * far apart.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { CountPill } from "../form/count-pill.ts";
import { ShowMoreButton } from "../form/show-more-list.tsx";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { openRow, RowOpener } from "./row-opener.tsx";

const columnGap = 32;

export const CatalogSections = styled.div`
  display: flex;
  flex-direction: column;
  gap: 42px;
`;

export const CatalogSection = styled.section`
  display: flex;
  flex-direction: column;
  gap: 6px;
`;

const SectionTitle = styled.h2`
  display: flex;
  align-items: center;
  gap: 7px;
  color: var(--text-primary);
  font-size: 15px;
  font-weight: 600;
  cursor: default;
  user-select: none;
`;

/**
 * A count of 0 still gets its pill, since only `undefined` leaves it out.
 */
export function CatalogSectionTitle({ children, count }: { children: ReactNode; count?: number }) {
  return (
    <SectionTitle>
      {children}
      {count !== undefined && <CountPill>{count}</CountPill>}
    </SectionTitle>
  );
}

/**
 * The inner `min` lets a column shrink below 300px where the grid itself is narrower, instead of
 * running over. At 700px two columns fit, as 300 + 32 + 300 is 632, and each becomes (700 - 32) /
 * 2 = 334px wide.
 */
export const CatalogGrid = styled.div`
  display: grid;
  grid-template-columns: repeat(auto-fill, minmax(min(300px, 100%), 1fr));
  gap: 2px ${columnGap}px;
`;

/**
 * Serves as a minimum, so an item with taller content grows past it.
 */
export const gridItemHeight = 62;

const GridItem = styled.div`
  display: flex;
  align-items: center;
  gap: 12px;
  min-width: 0;
  min-height: ${gridItemHeight}px;
  padding: 8px;
  ${smoothCorners("12px")}

  &:hover,
  &:has(> [data-opens-row]:focus-visible) {
    background: var(--fill-faint);
  }

  &:has(> [data-opens-row]:focus-visible) {
    box-shadow: inset 0 0 0 1px var(--border-visible);
  }
`;

const ItemName = styled.div`
  color: var(--text-primary);
  font-size: 14px;
  font-weight: 600;
  ${oneLine}
`;

const ItemDescription = styled.div`
  margin-top: 3px;
  color: var(--text-secondary);
  font-size: 13px;
  ${oneLine}
`;

interface CatalogGridItemProps {
  icon: ReactNode;
  name: string;
  description: string;
  action?: ReactNode;
  /** Says what a click does, where the name does not. */
  label?: string;
  onClick?: () => void;
}

export function CatalogGridItem(props: CatalogGridItemProps) {
  const { icon, name, description, action, label, onClick } = props;
  return (
    <GridItem role="group" aria-label={name} onClick={openRow}>
      {icon}
      <RowOpener label={label} onOpen={onClick}>
        <ItemName>{name}</ItemName>
        <ItemDescription>{description}</ItemDescription>
      </RowOpener>
      {action}
    </GridItem>
  );
}

export const CatalogEmpty = styled.div`
  padding: 48px 0;
  color: var(--text-muted);
  font-size: 14px;
  text-align: center;
`;

export const CatalogShowMoreRow = styled.div`
  display: flex;
  padding: 4px 8px;

  ${ShowMoreButton} {
    font-size: 13px;
  }
`;

/** Scrolls a long list of results, of which only the rows in sight are drawn. */
export const CatalogVirtualViewport = styled.div`
  height: min(560px, 100vh - 250px);
  min-height: 260px;
  overflow-y: auto;
`;

/**
 * Lies outside the flow at the top of its positioned parent, so whoever draws several must move
 * each to its place, or they cover one another. `minmax(0, 1fr)` keeps both columns equal, even
 * with a long name in one.
 */
export const CatalogVirtualRow = styled.div`
  position: absolute;
  top: 0;
  left: 0;
  display: grid;
  grid-template-columns: repeat(2, minmax(0, 1fr));
  gap: ${columnGap}px;
  width: 100%;
`;
