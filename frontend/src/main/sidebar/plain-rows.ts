/*
 * Styled parts for plain lists: a heading, a row, the button that fills it and the name inside.
 * Row sets the height and the colours, and Choice inherits them, so hover and the open state are
 * styled in one place.
 */
import styled from "styled-components";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { sidebarRowGap } from "../../components/tokens/sidebar-metrics.ts";
import { fontSizes, spacing, titleStripHeight } from "../../components/tokens/sizes.ts";

export const Heading = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  height: ${titleStripHeight}px;
  padding-left: ${spacing.field}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  font-weight: 500;
`;

export const Row = styled.li`
  display: flex;
  align-items: center;
  height: 28px;
  color: var(--text-secondary);
  ${smoothCorners("var(--radius-md)")}

  &:hover,
  &[data-open] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

/**
 * Takes the width that is left, so other controls stand at the end of the row. The zero min-width
 * lets it shrink for them.
 */
export const Choice = styled.button`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${sidebarRowGap}px;
  min-width: 0;
  height: 100%;
  padding: 0 ${spacing.field}px;
  border: 0;
  background: transparent;
  color: inherit;
  font-size: ${fontSizes.body}px;
`;

export const Name = styled.span`
  ${oneLine}
`;
