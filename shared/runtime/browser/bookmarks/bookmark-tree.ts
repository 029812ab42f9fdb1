import type { SqlRow } from "../../../sync/engine.ts";

export type BookmarkRootKind = "bar" | "other" | "mobile";

export type BookmarkRow = SqlRow & {
  id: string;
  parent_id: string | null;
  kind: "folder" | "item";
  root_kind: BookmarkRootKind | null;
  title: string | null;
  url: string | null;
  favicon_url: string | null;
  position: number;
  date_added: number;
};

export interface BookmarkNode {
  row: BookmarkRow;
  /** Null for the root folders. */
  parent: BookmarkNode | null;
  children: BookmarkNode[];
}

/**
 * All bookmarks of a user in a space. What has lost its folder, as another device has deleted that meanwhile, lies among
 * the other bookmarks, and so do folders that two devices have moved into each other.
 */
export class BookmarkTree {
  readonly roots: BookmarkNode[];
  private readonly nodes: Map<string, BookmarkNode>;

  /** Rows come in the order of their folder. */
  constructor(rows: readonly BookmarkRow[]) {
    this.nodes = new Map(rows.map((row) => [row.id, { row, parent: null, children: [] }]));
    const all = [...this.nodes.values()];
    for (const node of all) {
      const parent = node.row.root_kind ? undefined : this.find(node.row.parent_id);
      if (parent?.row.kind === "folder") moveBelow(node, parent);
    }
    this.roots = all.filter(({ row }) => row.root_kind);
    this.gatherStrays(all);
  }

  root(kind: BookmarkRootKind | undefined): BookmarkNode | null {
    return this.roots.find(({ row }) => row.root_kind === kind) ?? null;
  }

  find(id: string | null | undefined): BookmarkNode | undefined {
    return this.nodes.get(id ?? "");
  }

  private gatherStrays(all: readonly BookmarkNode[]) {
    const home = this.root("other");
    const placed = new Set(this.roots.flatMap(withAllBelow));
    if (!home || placed.size === all.length) return;
    for (const node of all) {
      if (placed.has(node)) continue;
      const top = topAbove(node);
      moveBelow(top, home);
      for (const found of withAllBelow(top)) placed.add(found);
    }
  }
}

/** The node itself comes first, and each folder before what it holds. */
export function withAllBelow(top: BookmarkNode): BookmarkNode[] {
  return [top, ...top.children.flatMap(withAllBelow)];
}

export function isBelow(node: BookmarkNode, folder: BookmarkNode): boolean {
  for (let at = node.parent; at; at = at.parent) if (at === folder) return true;
  return false;
}

/** In a ring of folders, the one that is reached first. */
function topAbove(node: BookmarkNode): BookmarkNode {
  const passed = new Set<BookmarkNode>();
  let top = node;
  while (top.parent && !passed.has(top)) {
    passed.add(top);
    top = top.parent;
  }
  return top;
}

function moveBelow(node: BookmarkNode, parent: BookmarkNode) {
  const siblings = node.parent?.children;
  siblings?.splice(siblings.indexOf(node), 1);
  node.parent = parent;
  parent.children.push(node);
}
