import type { ComponentType, ReactNode } from "react";
import styled from "styled-components";
import { sidebarIconSize } from "../tokens/sidebar-metrics.ts";

interface TreeLineInput {
  /**
   * One entry a level below the root, outermost first: whether the ancestor there, or for the last
   * entry the row itself, is the last of its siblings.
   */
  lineLevels: readonly boolean[];
  /** "indent" keeps the room of the levels and draws no line. */
  variant?: "lines" | "indent";
  /** False begins the row's own line at the middle of the row. */
  currentHasBefore?: boolean;
  /** False ends it there. */
  currentHasAfter?: boolean;
}

/** What is drawn in the cell of one level. */
export function treeLineSegments({
  lineLevels,
  variant = "lines",
  currentHasBefore,
  currentHasAfter,
}: TreeLineInput) {
  const hasLines = variant === "lines";
  return lineLevels.map((isLast, level) => {
    const isCurrentLevel = level === lineLevels.length - 1;
    return {
      isCurrentLevel,
      // No line goes on below an ancestor that has no further sibling.
      hidden: !hasLines || (isLast && !isCurrentLevel),
      stopVertical: hasLines && isLast && isCurrentLevel,
      before: isCurrentLevel ? currentHasBefore : undefined,
      after: isCurrentLevel ? currentHasAfter : undefined,
      showCorner: hasLines && isCurrentLevel,
    };
  });
}

interface GuideLineProps {
  isLast: boolean;
  hidden: boolean;
  before?: boolean;
  after?: boolean;
  children?: ReactNode;
}

interface TreeLinesProps extends TreeLineInput {
  Line: ComponentType<GuideLineProps>;
  Corner?: ComponentType;
}

/** Connects a nested row to its parent. */
export function TreeLines({ Line, Corner, ...input }: TreeLinesProps) {
  return treeLineSegments(input).map(
    ({ stopVertical, hidden, before, after, showCorner }, level) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a level is its index
      <Line key={level} isLast={stopVertical} hidden={hidden} before={before} after={after}>
        {showCorner && Corner && <Corner />}
      </Line>
    ),
  );
}

const Cell = styled.span`
  position: relative;
  flex: none;
  align-self: stretch;
  width: ${sidebarIconSize}px;
`;

const VerticalLine = styled.span`
  position: absolute;
  left: 50%;
  width: 1px;
  background: var(--border);
`;

/** Reaches over the edges of the row, so that the lines of neighbours meet. */
const overlap = "-5px";

export function TreeGuideLine({ isLast, hidden, before, after, children }: GuideLineProps) {
  const top = before === false ? "50%" : overlap;
  const bottom = after === false || isLast ? "50%" : overlap;
  return (
    <Cell>
      {!hidden && <VerticalLine style={{ top, bottom }} />}
      {children}
    </Cell>
  );
}

export const TreeGuideCorner = styled.span`
  position: absolute;
  top: 50%;
  right: -2px;
  left: 50%;
  height: 1px;
  background: var(--border);
`;
