import type { ReactNode } from "react";

export type TreeTextColor = "yellow" | "red" | "green" | "muted" | "default";

export interface TreeItemAction {
  label: string;
  icon?: ReactNode;
  danger?: boolean;
  disabled?: boolean;
  onSelect(): void;
}

export interface TreeItem {
  id: string;
  icon?: ReactNode;
  label: string;
  labelColor?: TreeTextColor;
  sublabel?: string;
  sublabelColor?: TreeTextColor;
  tooltip?: string;
  /** Shows a spinner in place of the icon. */
  loading?: boolean;
  disabled?: boolean;
  onClick?(): void;
  /** Offered in a menu by a click, unless there is `onClick`. */
  actions?: TreeItemAction[];
  children?: TreeItem[];
}

/** An item and its place in the tree. */
export interface PlacedTreeItem {
  item: TreeItem;
  isLast: boolean;
  /** For each ancestor, whether it is the last of its siblings. */
  lineLevelsPrefix?: readonly boolean[];
}

export function isInert({ loading, disabled }: TreeItem): boolean {
  return Boolean(loading || disabled);
}
