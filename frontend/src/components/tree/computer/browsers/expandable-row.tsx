import { observer } from "mobx-react-lite";
import { type KeyboardEvent, type MouseEvent, useMemo, useRef } from "react";
import styled from "styled-components";
import { runtime } from "../../../../runtime.ts";
import { useFocusNeighbor } from "../../../use-focus-neighbor.ts";
import type { PlacedTreeItem } from "../../section/tree-item.ts";
import { TreeItemMenuRow } from "../../section/tree-item-row.tsx";
import { TreeRow } from "../../section/tree-row.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";

const Caret = styled.span`
  display: flex;
  align-items: center;
  justify-content: center;
  width: 100%;
  height: 100%;

  &:hover {
    color: var(--text-primary);
  }
`;

/** The levels of what lies below a row; the same list while that row keeps its place. */
export function useLevelsBelow(lineLevels: readonly boolean[], isLast: boolean) {
  return useMemo(() => [...lineLevels, isLast], [lineLevels, isLast]);
}

interface ExpandableRowProps extends PlacedTreeItem {
  /** Under this key the page remembers whether the row is expanded. */
  expansionKey: string;
}

/** A row with more below it. Where a click opens a menu, the caret and the arrow keys expand it. */
export const ExpandableRow = observer(function ExpandableRow({
  expansionKey,
  item,
  ...place
}: ExpandableRowProps) {
  const row = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(row);
  const { computerSettings } = runtime;
  const isExpanded = computerSettings.isTreeExpanded(expansionKey, false);
  const toggle = () => computerSettings.toggleTreeExpanded(expansionKey, false);
  const toggleOnly = (event: MouseEvent) => {
    event.stopPropagation();
    toggle();
  };
  const byKey = ({ key }: KeyboardEvent) => {
    if (key === (isExpanded ? "ArrowLeft" : "ArrowRight")) toggle();
  };

  const icon = (
    <Caret onClick={toggleOnly}>
      {computerTreeIcon(isExpanded ? "caret-down" : "caret-right")}
    </Caret>
  );
  if (item.actions?.length) {
    return <TreeItemMenuRow {...place} ref={row} item={{ ...item, icon }} onKeyDown={byKey} />;
  }
  const expandable = { ...item, icon, onClick: toggle };
  return (
    <TreeRow {...place} ref={row} item={expandable} aria-expanded={isExpanded} onClick={toggle} />
  );
});
