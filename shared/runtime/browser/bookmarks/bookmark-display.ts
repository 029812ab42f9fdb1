/*
 * Flattens a node of the bookmark tree into the plain item that lists show, with a title to fall
 * back on and counts of what lies below it.
 */
import { t } from "@lingui/core/macro";
import { type BookmarkNode, type BookmarkRootKind, withAllBelow } from "./bookmark-tree.ts";

/** A bookmark or folder as lists show it. */
export interface BookmarkDisplayItem {
  id: string;
  parentId: string | null;
  kind: "folder" | "item";
  isFolder: boolean;
  isRoot: boolean;
  /** Never empty. */
  title: string;
  /** Null for folders. */
  url: string | null;
  hostname: string | null;
  faviconUrl: string | null;
  /**
   * Direct children, folders included: a folder that holds just one subfolder with three pages has
   * 1 here and 3 below.
   */
  childCount: number;
  /** The pages anywhere below a folder. */
  urlDescendantCount: number;
  dateAdded: number;
}

export function bookmarkDisplayItem(node: BookmarkNode): BookmarkDisplayItem {
  const { row, parent, children } = node;
  const isFolder = row.kind === "folder";
  const url = isFolder ? null : row.url;
  // `URL.parse` gives null where the constructor would throw. An address without a host, such as
  // `about:blank`, gives an empty string, which becomes null as well.
  const hostname = URL.parse(url ?? "")?.hostname || null;
  const name = row.root_kind ? rootTitle(row.root_kind) : row.title;
  return {
    id: row.id,
    parentId: parent?.row.id ?? null,
    kind: isFolder ? "folder" : "item",
    isFolder,
    isRoot: row.root_kind !== null,
    title: name || hostname || url || t`Untitled`,
    url,
    hostname,
    faviconUrl: row.favicon_url,
    childCount: children.length,
    urlDescendantCount: pagesBelow(node).length,
    dateAdded: row.date_added,
  };
}

export function pagesBelow(folder: BookmarkNode): BookmarkNode[] {
  return folder.children.flatMap(withAllBelow).filter(({ row }) => row.kind !== "folder");
}

function rootTitle(kind: BookmarkRootKind): string {
  if (kind === "bar") return t`Bookmarks bar`;
  return kind === "other" ? t`Other bookmarks` : t`Mobile bookmarks`;
}
