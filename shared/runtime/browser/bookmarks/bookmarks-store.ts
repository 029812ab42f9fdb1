/*
 * Holds the bookmarks that views read and carries out every change to them. Synced rows become a
 * computed tree, and display items, suggestions and the check for a bookmarked page derive from it
 * or from the rows, so they follow a write only when the rows arrive. Adding, moving and deleting
 * therefore take turns and read the database for what may just have changed. The dialogs keep only
 * an id until they are confirmed, and then write through the same methods. Call init to follow the
 * stored state of the bar, and close to let go of everything.
 */
import { plural, t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { type MergedBookmarks, mergeBookmarks } from "../../../sync/merge-bookmarks.ts";
import {
  deleteBookmarks,
  placeBookmark,
  selectBookmarksForUrl,
  selectLastBookmarkPosition,
} from "../../../sync/queries/bookmark-changes.ts";
import { selectBookmarks } from "../../../sync/queries/bookmarks.ts";
import type { Statement } from "../../../sync/queries/sql.ts";
import type { ImportedBookmarks } from "../../../types/browser-import.ts";
import { addressFieldUrl, typedFieldAddress } from "../../../url/address-field-url.ts";
import { webAddress } from "../../../url/web-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { createSqlWriter, writeAll } from "../../ground/db/sql-writer.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { Turns } from "../../ground/stores/turns.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { openForLater } from "../pages/open-for-later.ts";
import { type BookmarkDisplayItem, bookmarkDisplayItem, pagesBelow } from "./bookmark-display.ts";
import {
  type BookmarkNode,
  type BookmarkRow,
  BookmarkTree,
  isBelow,
  withAllBelow,
} from "./bookmark-tree.ts";
import { DialogRequest } from "./dialog-request.ts";
import { type BookmarkSuggestion, suggestBookmarks } from "./suggest-bookmarks.ts";

/**
 * Storage events from other windows are matched by this key as well.
 */
const barKey = "bookmarks-bar-visible";

/** Positions are so far apart. */
const positionStep = 1024;

/**
 * With a url it becomes a bookmark, without one a folder.
 */
interface NewBookmark {
  parentId: string;
  title: string;
  url?: string;
  faviconUrl?: string | null;
}

/** The bookmarks of the user in the open space. They are followed once something shows them. */
export class BookmarksStore implements RuntimeModule {
  @observable accessor showBar = false;
  /** Which folder the list of bookmarks shows. */
  @observable accessor currentFolderId: string | null = null;
  /**
   * The id of the bookmark or folder that is being edited.
   */
  private readonly edit = new DialogRequest();
  /**
   * Here the id is that of the folder that shall hold the new one.
   */
  private readonly folderCreation = new DialogRequest();
  private readonly bookmarks: SpaceRows<BookmarkRow>;
  /** A change goes by what the one before it has left. */
  private readonly changes = new Turns();

  constructor(private readonly runtime: AppRuntime) {
    // The query takes the user first and the space second, the reverse of what SpaceRows hands
    // over.
    this.bookmarks = new SpaceRows(runtime, (spaceId, userId) => selectBookmarks(userId, spaceId));
  }

  init() {
    this.readBar();
    // Browsers send this event to the other windows only, so the window that toggles the bar sets
    // its own state. The handler is an arrow field, which lets close remove the very same
    // function.
    globalThis.window?.addEventListener("storage", this.followBar);
  }

  close() {
    globalThis.window?.removeEventListener("storage", this.followBar);
    this.bookmarks.close();
    // A request that is just being saved is not cancelled by this. It ends by itself when its
    // write succeeds.
    this.cancelEdit();
    this.cancelCreateFolder();
  }

  // ---- what there is

  get isReady(): boolean {
    return this.bookmarks.isRead;
  }

  get rows(): readonly BookmarkRow[] {
    return this.bookmarks.rows;
  }

  /** The root folders. */
  get tree(): readonly BookmarkNode[] {
    return this.nodes.roots;
  }

  /**
   * From all folders, in the order of the rows.
   */
  @computed get flatItems(): BookmarkRow[] {
    return this.rows.filter(({ kind }) => kind !== "folder");
  }

  findById(id: string): BookmarkNode | null {
    return this.nodes.find(id) ?? null;
  }

  /**
   * Null as long as the root folders have not been read.
   */
  get barNode(): BookmarkNode | null {
    return this.nodes.root("bar");
  }

  get otherNode(): BookmarkNode | null {
    return this.nodes.root("other");
  }

  @computed get barDisplayItems(): BookmarkDisplayItem[] {
    return this.barNode ? this.displayItems(this.barNode.children) : [];
  }

  /**
   * Empty for an unknown id and for a bookmark, which has no children.
   */
  folderChildrenDisplay(folderId: string): BookmarkDisplayItem[] {
    return this.displayItems(this.findById(folderId)?.children ?? []);
  }

  /** The newest come first. */
  recentDisplayItems(limit = 5): BookmarkDisplayItem[] {
    const { newestItems, nodes } = this;
    return this.displayItems(newestItems.slice(0, limit).flatMap(({ id }) => nodes.find(id) ?? []));
  }

  suggest(query: string, limit = 5): BookmarkSuggestion[] {
    return suggestBookmarks(this.flatItems, query, limit);
  }

  /**
   * Compares the exact text: an address with a slash at its end and one without are different
   * here.
   */
  isBookmarked(url: string): boolean {
    return this.bookmarkedUrls.has(url);
  }

  // ---- the bar

  @action toggleBarVisible() {
    this.showBar = !this.showBar;
    this.runtime.storage.set(barKey, this.showBar ? "1" : "0");
  }

  /** For the first bookmark in it. */
  revealBar() {
    if (!this.showBar) this.toggleBarVisible();
  }

  /**
   * A folder becomes the one that the list shows. A page goes into the active tab if that is a
   * browser tab, otherwise, or with newTab, into a tab of its own.
   */
  @action open({ id, isFolder, url }: BookmarkDisplayItem, { newTab = false } = {}) {
    const { api, browser, panes } = this.runtime;
    if (isFolder) this.currentFolderId = id;
    // Extensions keep other texts too.
    const address = url && addressFieldUrl(url, api.baseUrl);
    if (!address) return;
    const tab = panes.activePane.activeTab;
    if (newTab || tab?.type !== "browser") {
      return void browser.openUrl({ url: address, incognito: this.isIncognito });
    }
    void browser.visit(tab.browserTabId, address);
  }

  /** Each in a tab of its own. All but the first load once they are looked at. */
  @action openAllInFolder({ id }: BookmarkDisplayItem) {
    // Read once, before the first page opens and can become the active tab, so that all pages of
    // the folder are opened alike.
    const { isIncognito: incognito } = this;
    const folder = this.findById(id);
    const [first, ...others] = folder ? pagesBelow(folder) : [];
    if (first?.row.url) void this.runtime.browser.openUrl({ url: first.row.url, incognito });
    for (const { row } of others) {
      const [url, title, favicon] = [row.url, row.title, row.favicon_url].map(
        (text) => text ?? undefined,
      );
      openForLater(this.runtime, { url, title, favicon, incognito });
    }
  }

  /** As the database has it now. What is shown may lag behind. */
  async readTree(): Promise<BookmarkTree> {
    return new BookmarkTree(await this.readRows());
  }

  // ---- changes

  /** Answers the id. */
  createFolder(folder: { parentId: string; title: string }): Promise<string> {
    return this.changes.take(() => this.insert(folder));
  }

  /** Answers the id. */
  createItem(item: NewBookmark & { url: string }): Promise<string> {
    return this.changes.take(() => this.insert(item));
  }

  /** Adds a page to the bar, or takes it out of wherever it is, and offers to put it back there. */
  togglePage({ url, title, faviconUrl }: Omit<NewBookmark, "parentId"> & { url: string }) {
    return this.changes.take(async () => {
      const { userId, spaceId } = this.owner;
      // Asks the database, since the rows on show may not have the last press yet. Going by those,
      // a quick second press would add the page again instead of removing it.
      const known = await this.runtime.db.getAll(...selectBookmarksForUrl(userId, spaceId, url));
      if (known.length > 0) return this.takeOut(known);
      const folder = this.barNode ?? this.otherNode;
      if (!folder) throw new Error("There is no folder for bookmarks");
      // Only a bar that was empty is revealed. Later bookmarks respect that the user has hidden
      // it, and one that lands among the other bookmarks does not concern it.
      const isFirst = folder.row.root_kind === "bar" && folder.children.length === 0;
      await this.insert({ parentId: folder.row.id, title, url, faviconUrl });
      if (isFirst) this.revealBar();
    });
  }

  async update(id: string, fields: { title?: string; url?: string }): Promise<void> {
    // The condition keeps root folders as they are. No turn is needed, as this sets fields of one
    // row and depends on nothing read before.
    await this.runtime.db.update("bookmarks", fields, "id = ? AND root_kind IS NULL", [id]);
  }

  /** Without an index it comes last. */
  move(id: string, { parentId, index }: { parentId?: string; index?: number }): Promise<void> {
    return this.changes.take(async () => {
      const tree = await this.readTree();
      const node = tree.find(id);
      // Without a parentId the node stays in its folder and only changes its place.
      const folder = parentId === undefined ? node?.parent : tree.find(parentId);
      // Ends quietly for an unknown id, for a root folder, which has no parent, and for a target
      // that is missing or no folder.
      if (!node?.parent || folder?.row.kind !== "folder") return;
      // A folder inside itself would form a ring that no root leads to.
      if (folder === node || isBelow(folder, node)) return;
      // The node is taken out before the index is applied, so the index is its place in the
      // finished list.
      const order = folder.children.filter((child) => child !== node);
      order.splice(Math.max(0, index ?? order.length), 0, node);
      const now = Date.now();
      await this.write(
        order.flatMap(({ row }, place) => {
          // Places are numbered afresh as 1024, 2048, 3072, but only rows that differ are written.
          // With A, B and C at these positions, moving C to index 1 leaves A alone and writes C as
          // 2048 and B as 3072.
          const position = (place + 1) * positionStep;
          // The parent is compared too: a bookmark that has lost its folder is shown among the
          // others while its row still names the old one. Such a row is written even if its
          // position fits.
          const isInPlace = row.position === position && row.parent_id === folder.row.id;
          return isInPlace ? [] : [placeBookmark(row.id, folder.row.id, position, now)];
        }),
      );
    });
  }

  /** A folder goes with all that it holds, for good: extensions ask for that. */
  remove(id: string): Promise<void> {
    return this.changes.take(async () => this.delete(await this.readBelow(id)));
  }

  /** As the user deletes it, who may have meant another one. */
  removeWithUndo(id: string): Promise<void> {
    return this.changes.take(async () => this.takeOut(await this.readBelow(id)));
  }

  /** Adds what is new of a file. */
  merge(found: ImportedBookmarks): Promise<Pick<MergedBookmarks, "imported" | "skipped">> {
    return this.changes.take(async () => {
      const { userId, spaceId } = this.owner;
      const rows = await this.readRows();
      // Built from the rows before the merge, so its children tell below whether the bar was
      // empty.
      const bar = new BookmarkTree(rows).root("bar");
      const { added, moved, ...counts } = mergeBookmarks(rows, found, Date.now(), t`Untitled`);
      // Moved and added rows go into one transaction, so a merge that fails halfway leaves nothing
      // behind.
      await this.runtime.db.writeTransaction(async (transaction) => {
        const { dbInsert, dbUpdate } = createSqlWriter((...query) => transaction.execute(...query));
        await Promise.all([
          ...moved.map(({ id, position }) => dbUpdate("bookmarks", { position }, "id = ?", [id])),
          ...added.map((row) =>
            dbInsert("bookmarks", { ...row, user_id: userId, space_id: spaceId }),
          ),
        ]);
      });
      const isFirst = bar?.children.length === 0;
      // Counts only what lies directly in the bar. A merge that fills other folders does not
      // reveal it.
      if (isFirst && added.some(({ parent_id }) => parent_id === bar.row.id)) this.revealBar();
      return counts;
    });
  }

  // ---- what the dialog for bookmarks asks

  get isAsking(): boolean {
    return this.edit.id !== null || this.folderCreation.id !== null;
  }

  /**
   * Derived from the rows, so it follows changes from other devices and turns null when the
   * bookmark is gone.
   */
  @computed get pendingEdit(): BookmarkDisplayItem | null {
    return this.displayItem(this.edit.id);
  }

  get pendingEditBusy(): boolean {
    return this.edit.isBusy;
  }

  /** Where a new folder shall lie. */
  @computed get pendingCreateFolderParent(): BookmarkDisplayItem | null {
    return this.displayItem(this.folderCreation.id);
  }

  get pendingCreateFolderBusy(): boolean {
    return this.folderCreation.isBusy;
  }

  requestEdit(id: string) {
    this.edit.begin(id);
  }

  cancelEdit() {
    this.edit.cancel();
  }

  async confirmEdit(typed: { title: string; url?: string | null }): Promise<void> {
    const edited = this.pendingEdit;
    const [title, url] = [typed.title.trim(), typed.url?.trim()];
    // A folder needs a title, a bookmark an address as well. Otherwise nothing is written and the
    // question stays.
    if (!edited || !title || !(edited.isFolder || url)) return;
    const address = url && (webAddress(url) ?? typedFieldAddress(url) ?? url);
    await this.edit.save(() =>
      this.update(edited.id, edited.isFolder ? { title } : { title, url: address }),
    );
  }

  requestCreateFolder(parentId: string) {
    this.folderCreation.begin(parentId);
  }

  cancelCreateFolder() {
    this.folderCreation.cancel();
  }

  async confirmCreateFolder(typed: { title: string }): Promise<void> {
    const parent = this.pendingCreateFolderParent;
    const title = typed.title.trim();
    // A blank title stops here, whereas insert would name the folder Untitled.
    if (!parent || !title) return;
    await this.folderCreation.save(() => this.createFolder({ parentId: parent.id, title }));
  }

  // ---- steps of these

  /** It shows in all windows, or in none. */
  private readonly followBar = ({ key }: StorageEvent) => {
    if (key === barKey) this.readBar();
  };

  @action private readBar() {
    // Anything but "1", also nothing stored yet, means hidden.
    this.showBar = this.runtime.storage.get(barKey) === "1";
  }

  /**
   * Built anew when the rows change. Nodes of an earlier tree are not updated, so look them up
   * again by id instead of keeping them.
   */
  @computed private get nodes(): BookmarkTree {
    return new BookmarkTree(this.rows);
  }

  @computed private get bookmarkedUrls(): ReadonlySet<string | null> {
    return new Set(this.flatItems.map(({ url }) => url));
  }

  @computed private get newestItems(): BookmarkRow[] {
    // Sorts a copy, as flatItems is a cached array that others read in its own order.
    return this.flatItems.toSorted((a, b) => b.date_added - a.date_added);
  }

  /** What is opened from an incognito tab stays as private. */
  private get isIncognito(): boolean {
    const tab = this.runtime.panes.activePane.activeTab;
    return tab?.type === "browser" && tab.incognito;
  }

  private get owner(): { userId: string; spaceId: string } {
    const { session, space } = this.runtime;
    const [userId, spaceId] = [session.user?.id, space.currentSpaceId];
    // Stops a change before it can write a row that belongs to nobody.
    if (!userId) throw new Error("No active user");
    if (!spaceId) throw new Error("No active space");
    return { userId, spaceId };
  }

  private displayItem(id: string | null): BookmarkDisplayItem | null {
    const node = this.nodes.find(id);
    return node ? bookmarkDisplayItem(node) : null;
  }

  private displayItems(nodes: readonly BookmarkNode[]): BookmarkDisplayItem[] {
    return nodes.map(bookmarkDisplayItem);
  }

  private async readRows(): Promise<BookmarkRow[]> {
    const { userId, spaceId } = this.owner;
    const [select, values] = selectBookmarks(userId, spaceId);
    return (await this.runtime.db.getAll(select ?? "", values)) as BookmarkRow[];
  }

  private async insert({ parentId, title, url, faviconUrl }: NewBookmark): Promise<string> {
    const { userId, spaceId } = this.owner;
    const select = selectLastBookmarkPosition(userId, spaceId, parentId);
    // Must run within a turn, or two inserts could read the same last position. An empty folder
    // gives no row, so its first entry gets 0 + 1024, and the next one 2048.
    const [last] = await this.runtime.db.getAll(...select);
    const id = crypto.randomUUID();
    // The url decides the kind. A missing title falls back to the url, and for a folder to
    // Untitled.
    await insertSyncedRow(this.runtime, "bookmarks", {
      id,
      user_id: userId,
      space_id: spaceId,
      parent_id: parentId,
      kind: url ? "item" : "folder",
      title: title || url || t`Untitled`,
      url: url ?? null,
      favicon_url: faviconUrl ?? null,
      position: Number(last?.position ?? 0) + positionStep,
      date_added: Date.now(),
    });
    return id;
  }

  /** With all that lies in it. Nothing for a root folder. */
  private async readBelow(id: string): Promise<BookmarkRow[]> {
    // Read afresh, so that what was added a moment ago goes along with its folder. An unknown id
    // gives no rows either.
    const node = (await this.readTree()).find(id);
    return node?.parent ? withAllBelow(node).map(({ row }) => row) : [];
  }

  private delete(rows: readonly SqlRow[]): Promise<void> {
    return this.write([deleteBookmarks(rows.map(({ id }) => String(id)))]);
  }

  private async takeOut(rows: readonly SqlRow[]): Promise<void> {
    if (rows.length === 0) return;
    await this.delete(rows);
    const pages = rows.filter(({ kind }) => kind !== "folder");
    // A folder without any pages still counts as one: 0 || 1 gives the singular.
    const message = plural(pages.length || 1, {
      one: "Bookmark removed",
      other: "# bookmarks removed",
    });
    // Runs much later than the deletion, so it takes a turn of its own. The rows return with their
    // old ids, by which what lay in a folder finds it again.
    this.runtime.toast.undo(message, () => void this.changes.take(() => this.addRows(rows)));
  }

  private addRows(rows: readonly SqlRow[]): Promise<void> {
    // All rows return or none, so that no bookmark comes back without its folder.
    return this.runtime.db.writeTransaction(async (transaction) => {
      const { dbInsert } = createSqlWriter((...query) => transaction.execute(...query));
      await Promise.all(rows.map((row) => dbInsert("bookmarks", row)));
    });
  }

  private write(statements: Statement[]): Promise<void> {
    return writeAll(this.runtime.db, statements);
  }
}
