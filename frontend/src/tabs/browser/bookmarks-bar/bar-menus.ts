/*
 * Describes the menus of the bookmarks bar as plain data, in two kinds. The entries for bookmarks
 * and folders carry their own callbacks, and the two functions that build them call each other to
 * go down through nested folders. The entries for a right click carry just ids, which the caller
 * has to map to actions.
 */
import { t } from "@lingui/core/macro";
import type { BookmarkDisplayItem } from "#shared/runtime/browser/bookmarks/bookmark-display.ts";
import type { MenuEntry, NativeMenuItem } from "#shared/types/menu.ts";
import { siteIconUrl } from "#shared/url/web-search.ts";
import { runtime } from "../../../runtime.ts";

interface BookmarkActions {
  open(item: BookmarkDisplayItem): void;
  openAll(folder: BookmarkDisplayItem): void;
}

/** Bookmarks in a menu. A folder is a submenu with what it holds. */
export function bookmarkEntries(
  items: readonly BookmarkDisplayItem[],
  actions: BookmarkActions,
): MenuEntry[] {
  // A folder's contents are built right here, so one call walks the whole tree below the given
  // items.
  return items.map((item) => {
    const { faviconUrl, id, isFolder, title: label, url } = item;
    if (isFolder) {
      const held = folderEntries(item, actions);
      return { type: "submenu", id, label, icon: "folder", items: held };
    }
    // The bookmark's own icon comes first, then one derived from its address. The last step turns
    // null into undefined, which leaves the entry without an icon.
    const icon = faviconUrl ?? siteIconUrl(url ?? "", runtime.api.baseUrl) ?? undefined;
    return { type: "item", id, label, icon, onSelect: () => actions.open(item) };
  });
}

export function folderEntries(folder: BookmarkDisplayItem, actions: BookmarkActions): MenuEntry[] {
  const { id, urlDescendantCount: count } = folder;
  const held = bookmarkEntries(runtime.bookmarks.folderChildrenDisplay(id), actions);
  if (held.length === 0) {
    // The folder's id is part of this one, so that two empty folders in the same menu do not share
    // an id. Pushing is fine, as the array was made for this call.
    held.push({ type: "item", id: `${id} empty`, label: t`(empty)`, disabled: true });
  }
  // The count covers links at any depth, not direct children. A folder that holds just empty
  // folders lists them, but gets no entry to open all.
  if (count === 0) return held;
  return [
    ...held,
    { type: "separator", id: `${id} line` },
    {
      type: "item",
      id: `${id} all`,
      label: t`Open all (${count})`,
      onSelect: () => actions.openAll(folder),
    },
  ];
}

/** What a right click offers on a bookmark, a folder or, without an item, the bar itself. */
export function bookmarkBarMenuEntries(
  item: BookmarkDisplayItem | null,
  barId: string | null,
): NativeMenuItem[] {
  if (!item) {
    // Without the id of the bar's folder there is no place to create a new one, so the entry is
    // disabled.
    return [
      { type: "item", id: "new-folder", label: t`New folder`, enabled: barId !== null },
      { type: "separator" },
      { type: "item", id: "hide-bookmarks-bar", label: t`Hide bookmarks bar` },
    ];
  }
  // The const assertion keeps the type fields literal, which the spreads below need to match the
  // menu item type.
  const remove = [{ type: "separator" }, { type: "item", id: "delete", label: t`Delete` }] as const;
  if (item.isFolder) {
    const count = item.urlDescendantCount;
    return [
      { type: "item", id: "open-all", label: t`Open all (${count})`, enabled: count > 0 },
      { type: "separator" },
      { type: "item", id: "new-folder-inside", label: t`New folder inside` },
      { type: "item", id: "rename", label: t`Rename` },
      ...remove,
    ];
  }
  return [
    { type: "item", id: "open", label: t`Open` },
    { type: "item", id: "open-new-tab", label: t`Open in new tab` },
    { type: "separator" },
    { type: "item", id: "edit", label: t`Edit` },
    ...remove,
  ];
}
