/*
 * Draws tree items recursively and decides what a click on a row does. An item with `onClick` gets
 * a plain row, and any other goes through the menu row, even with no actions to offer. Both end in
 * `TreeRow`, which draws the line itself.
 */
import { type ComponentProps, useRef } from "react";
import { DropdownMenuTrigger } from "../../menu/native-menu-triggers.tsx";
import { useFocusNeighbor } from "../../use-focus-neighbor.ts";
import { isInert, type PlacedTreeItem } from "./tree-item.ts";
import { TreeRow, treeMenuWidth } from "./tree-row.tsx";

/** An item and, below it, its children. */
export function TreeItemRow({ item, isLast, lineLevelsPrefix = [] }: PlacedTreeItem) {
  const place = { item, isLast, lineLevelsPrefix };
  const { onClick, children = [] } = item;
  const row = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(row);

  // Children get this row's `isLast` added to their prefix. Below a first-level row that is not
  // the last, the prefix is [false], and its last child is drawn with [false, true].
  return (
    <>
      {onClick ? (
        <TreeRow {...place} ref={row} onClick={onClick} />
      ) : (
        <TreeItemMenuRow {...place} ref={row} />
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

/** A row that opens its item's actions as a menu. It stays the same element while there are none, as when it is busy. */
export function TreeItemMenuRow(
  props: PlacedTreeItem & Pick<ComponentProps<"button">, "onKeyDown" | "ref">,
) {
  const { actions = [] } = props.item;
  // Ids are positions in `actions`, which `onSelect` turns back into the action. A loading or
  // disabled item disables all its entries.
  const items = actions.map(({ label, danger, disabled }, index) => ({
    type: "item" as const,
    id: String(index),
    label,
    destructive: danger,
    enabled: !disabled && !isInert(props.item),
  }));
  // An id without an action, or one whose action is disabled, is ignored.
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
