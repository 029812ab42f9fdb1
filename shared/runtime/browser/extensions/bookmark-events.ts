/*
 * Compares two lists of bookmark rows and tells the difference as events. Both lists become trees
 * first, since a row holds only its stored position, while an event needs the index in the folder.
 * Rows there now give their events first, in their order, and the rows that are gone follow.
 */
import type { ChromeEvent } from "../../../types/extensions.ts";
import { type BookmarkRow, BookmarkTree } from "../bookmarks/bookmark-tree.ts";
import { toChromeBookmarkNode } from "./calls/bookmark-calls.ts";

/** What has happened between two states of the bookmarks. Those of another space are none of the same bookmarks. */
export function bookmarkEvents(
  before: readonly BookmarkRow[],
  now: readonly BookmarkRow[],
): ChromeEvent[] {
  // An empty list has no space, so a step from or to one gives no events either.
  if (before[0]?.space_id !== now[0]?.space_id) return [];
  const [lastTree, tree] = [new BookmarkTree(before), new BookmarkTree(now)];
  const describe = (of: BookmarkTree, id: string) => {
    const node = of.find(id);
    return node && toChromeBookmarkNode(node);
  };
  const event = (name: string, id: string, info: object | undefined) => ({
    name: `bookmarks.${name}`,
    values: [id, info],
  });

  const changes = now.flatMap((row) => {
    const last = lastTree.find(row.id)?.row;
    const node = describe(tree, row.id);
    if (!last) return event("onCreated", row.id, node);
    // Stored positions decide whether a row has moved, and the trees give the indexes to tell. The
    // first case that fits ends the comparison, so a row gives one event at most.
    if (last.parent_id !== row.parent_id || last.position !== row.position) {
      const { parentId: oldParentId, index: oldIndex } = describe(lastTree, row.id) ?? {};
      const { parentId, index } = node ?? {};
      return event("onMoved", row.id, { parentId, index, oldParentId, oldIndex });
    }
    const isSame = (["title", "url", "favicon_url"] as const).every(
      (column) => last[column] === row[column],
    );
    if (isSame) return [];
    return event("onChanged", row.id, { title: row.title ?? "", url: row.url ?? "" });
  });
  // The place of a removed row comes from the earlier tree, as the new one lacks it. A folder
  // removed with its content gives one event for itself and one for each row below.
  const removals = before.flatMap(({ id }) => {
    if (tree.find(id)) return [];
    const node = describe(lastTree, id);
    return event("onRemoved", id, { parentId: node?.parentId, index: node?.index, node });
  });
  return [...changes, ...removals];
}
