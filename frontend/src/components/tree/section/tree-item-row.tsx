import { type ComponentProps, useRef } from "react";
import { DropdownMenuTrigger } from "../../menu/native-menu-triggers.tsx";
import { useFocusNeighbor } from "../../use-focus-neighbor.ts";
import { isInert, type PlacedTreeItem } from "./tree-item.ts";
import { TreeRow, treeMenuWidth } from "./tree-row.tsx";

/** An item and, below it, its children. */
export function TreeItemRow({ item, isLast, lineLevelsPrefix = [] }: PlacedTreeItem) {
  const place = { item, isLast, lineLevelsPrefix };
  const { onClick, actions = [], children = [] } = item;
  const hasMenu = !isInert(item) && !onClick && actions.length > 0;
  const row = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(row);

  return (
    <>
      {hasMenu ? (
        <TreeItemMenuRow {...place} ref={row} />
      ) : (
        <TreeRow {...place} ref={row} onClick={() => onClick?.()} />
      )}
      {children.map((child, index) => (
        <TreeItemRow
          key={child.id}
          item={child}
          isLast={index === children.length - 1}
          lineLevelsPrefix={[...lineLevelsPrefix, isLast]}
        />
      ))}
    </>
  );
}

/** A row that opens its item's actions as a menu. */
export function TreeItemMenuRow(
  props: PlacedTreeItem & Pick<ComponentProps<"button">, "onKeyDown" | "ref">,
) {
  const { actions = [] } = props.item;
  const items = actions.map(({ label, danger, disabled }, index) => ({
    type: "item" as const,
    id: String(index),
    label,
    destructive: danger,
    enabled: !disabled && !isInert(props.item),
  }));
  const onSelect = (id: string) => {
    const action = actions[Number(id)];
    if (!action?.disabled) action?.onSelect();
  };

  return (
    <DropdownMenuTrigger items={items} width={treeMenuWidth} onSelect={onSelect}>
      <TreeRow {...props} />
    </DropdownMenuTrigger>
  );
}
