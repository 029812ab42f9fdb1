/*
 * Holds the behaviour that the buttons of one bookmarks bar share: opening, dragging and the
 * right-click menu. Buttons pass their presses and clicks in, and the bar draws what items gives
 * back. After a drop the new order shows at once, while the store is still saving it. The start
 * method has to run once the bar is mounted, and the function it returns ends the drag, the menu
 * and the reaction.
 */
import { action, computed, observableRef, reaction } from "mobx";
import type { PointerEvent } from "react";
import type { BookmarkDisplayItem } from "#shared/runtime/browser/bookmarks/bookmark-display.ts";
import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { MenuEntry } from "#shared/types/menu.ts";
import type { MenuPoint } from "../../../components/menu/native-menu.ts";
import { PointMenu } from "../../../components/menu/point-menu.ts";
import { RowDrag } from "../../../components/row-drag/row-drag.ts";
import { runtime } from "../../../runtime.ts";
import { bookmarkBarMenuEntries, bookmarkEntries, folderEntries } from "./bar-menus.ts";
import { barSizes } from "./fitting.ts";

type Items = readonly BookmarkDisplayItem[];

/** What the pointer does on the bookmarks of one bar. All of them share its menu and its drag. */
export class BarRow {
  readonly drag = new RowDrag<BookmarkDisplayItem>({
    // A drag takes the pressed bookmark alone, so the list of ids has one entry.
    idsOf: ({ id }) => [id],
    gap: barSizes.gap,
    activationDistance: 6,
  });
  /** The order after a drop, until the stored one has changed. */
  @observableRef private accessor dropped: { before: Items; after: Items } | null = null;
  private readonly menu: PointMenu;

  constructor(
    client: OverlayClient | null,
    /** The page gets the keyboard, and may still be on its way. */
    private readonly onOpen: () => void,
  ) {
    this.menu = new PointMenu(client);
  }

  /** Answers what ends it. */
  start(): () => void {
    const disposers = new Disposers();
    disposers.add(
      // The places that it has measured are no longer true.
      reaction(
        () => this.items.length,
        () => this.drag.abort(),
      ),
      () => this.drag.abort(),
      () => this.menu.close(),
    );
    return () => disposers.dispose();
  }

  @computed get items(): Items {
    const { barDisplayItems: stored } = runtime.bookmarks;
    // The check is on the identity of the stored list. As soon as the store gives another list,
    // the dropped order no longer counts, without having to be reset.
    return this.dropped?.before === stored ? this.dropped.after : stored;
  }

  press(item: BookmarkDisplayItem, event: PointerEvent<HTMLElement>) {
    this.drag.press(event, item, (targetId) => this.place(item, targetId));
  }

  open(item: BookmarkDisplayItem, options?: { newTab: boolean }) {
    // Runs before the bookmark opens, here and in openAll, so the caller can prepare where the
    // keyboard goes.
    this.onOpen();
    runtime.bookmarks.open(item, options);
  }

  openAll(folder: BookmarkDisplayItem) {
    this.onOpen();
    runtime.bookmarks.openAllInFolder(folder);
  }

  entries(items: Items): MenuEntry[] {
    // The row passes itself as the actions, so its open and openAll are what the entries call.
    // Renaming either breaks the menus.
    return bookmarkEntries(items, this);
  }

  entriesOf(folder: BookmarkDisplayItem): MenuEntry[] {
    return folderEntries(folder, this);
  }

  openMenu(item: BookmarkDisplayItem | null, point: MenuPoint) {
    // Read once when the menu opens, so the entries and the later choice work with the same folder
    // id.
    const barId = runtime.bookmarks.barNode?.row.id ?? null;
    this.menu.open(bookmarkBarMenuEntries(item, barId), point, (id) => this.run(id, item, barId));
  }

  /**
   * The ids have to match those in bookmarkBarMenuEntries; an unknown one does nothing. The
   * entries for the bar itself come first, since they have no item and the rest needs one.
   */
  private run(id: string, item: BookmarkDisplayItem | null, barId: string | null) {
    const { bookmarks } = runtime;
    if (id === "hide-bookmarks-bar") bookmarks.toggleBarVisible();
    if (id === "new-folder" && barId) bookmarks.requestCreateFolder(barId);
    if (!item) return;
    if (id === "open") this.open(item);
    if (id === "open-new-tab") this.open(item, { newTab: true });
    if (id === "open-all") this.openAll(item);
    if (id === "new-folder-inside") bookmarks.requestCreateFolder(item.id);
    if (id === "rename" || id === "edit") bookmarks.requestEdit(item.id);
    if (id === "delete") void bookmarks.removeWithUndo(item.id);
  }

  @action private place(item: BookmarkDisplayItem, targetId: string) {
    const { bookmarks } = runtime;
    // The index is taken before the dragged item is removed, so it ends up at the target's old
    // place. With A B C D, dropping A on C gives index 2 and B C A D, and dropping D on B gives
    // index 1 and A D B C.
    const index = this.items.findIndex(({ id }) => id === targetId);
    const others = this.items.filter(({ id }) => id !== item.id);
    const dropped = { before: bookmarks.barDisplayItems, after: others.toSpliced(index, 0, item) };
    this.dropped = dropped;
    // A failed move shows the stored order again. It runs after this action has ended, so the
    // change needs an action of its own.
    bookmarks.move(item.id, { index }).catch(
      action(() => {
        // A later drop may have replaced this one by now, and its order has to stay.
        if (this.dropped === dropped) this.dropped = null;
      }),
    );
  }
}
