import { action, computed, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { OpenTab } from "../../../workspace/tabs/open-tab.ts";
import type { DriveItem } from "../drive-items.ts";
import {
  fsNodeKey,
  joinFsPath,
  normalizeFsPath,
  parseFsNodeKey,
  splitFsPath,
} from "../node-keys.ts";
import { skillFile } from "../tree/directory-level.ts";
import type { DriveTree } from "../tree/drive-tree.ts";

export interface FolderReference {
  spaceId: string;
  containerId: string;
  /** Empty for the container itself. */
  path: string;
}

/** An item, or with a path what lies there in it. */
interface Place {
  spaceId: string;
  itemId: string;
  path: string;
}

/**
 * Selects the row of the file that is open, and that of a folder which a link names. What the user selects
 * before the row is there takes its place.
 */
export class DriveReveal {
  @observableRef private accessor awaited: Place | null = null;
  /** Of which the row was selected last: nobody loses their place in the tree by a look at their chats. */
  private followedTab: OpenTab | null = null;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: DriveTree,
  ) {
    this.disposers.add(
      reaction(
        () => tree.selection.selectedIds,
        () => this.await(null),
      ),
      reaction(
        () => this.openTab,
        (tab) => {
          if (!tab || tab === this.followedTab) return;
          this.followedTab = tab;
          const place = placeOf(tab);
          if (place) this.show(place);
        },
        { fireImmediately: true },
      ),
      reaction(
        () => this.awaitedKey,
        (key) => key && this.end(key),
      ),
      reaction(
        () => this.skillOfSelected,
        (key) => key && tree.selection.show(key),
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** With what is in it. */
  @action showFolder({ spaceId, containerId, path }: FolderReference) {
    const { expansion, items } = this.tree;
    const container = items.items.find(({ id }) => id === containerId);
    const isHidden = container?.type === "app" && !this.tree.showsFiles(container);
    if (isHidden) expansion.toggleBrowseFiles(containerId);
    this.show({ spaceId, itemId: containerId, path });
    expansion.expand(path ? fsNodeKey(containerId, path) : containerId);
    this.tree.wakeComputerOf(containerId);
  }

  /** Of the work area, while the user can see the tree, or a pinned folder with its file. */
  private get openTab(): OpenTab | null {
    const { sidebarPins, work } = this.runtime.panes;
    const tab = work.visible ? work.activeTab : null;
    if (!tab || sidebarPins.tabs.active === "drive") return tab;
    const { items, pinnedFoldersShown } = this.tree;
    if (pinnedFoldersShown.length === 0) return null;
    const item = items.items.find(({ id }) => id === placeOf(tab)?.itemId);
    const foldersAbove = item ? this.foldersAbove(item) : [];
    return pinnedFoldersShown.some(({ itemId }) => foldersAbove.includes(itemId)) ? tab : null;
  }

  @action private show(place: Place) {
    if (place.spaceId !== this.runtime.space.currentSpaceId) return;
    const { expansion, items } = this.tree;
    const item = items.items.find(({ id }) => id === place.itemId);
    for (const id of item ? this.foldersAbove(item) : []) expansion.expand(id);
    if (place.path) expansion.expand(place.itemId);
    let folder = "";
    for (const name of splitFsPath(place.path).dirPath.split("/").filter(Boolean)) {
      folder = joinFsPath(folder, name);
      expansion.expand(fsNodeKey(place.itemId, folder));
    }
    this.await(place);
  }

  /** The ids of the items in which this one lies. */
  private foldersAbove(item: DriveItem): string[] {
    const itemPath = normalizeFsPath(item.path);
    const above = this.tree.items.items.filter(
      ({ path, type }) => type === "folder" && itemPath.startsWith(`${normalizeFsPath(path)}/`),
    );
    return above.map(({ id }) => id);
  }

  /** The tree comes last: it does not show what is pinned. */
  private get lists() {
    return [...this.tree.pinnedFoldersShown, this.tree];
  }

  private isShown(key: string): boolean {
    return this.lists.some(({ keys }) => keys.includes(key));
  }

  /** Null until it is known which row stands for the place. */
  @computed private get awaitedKey(): string | null {
    const { awaited, tree } = this;
    if (!awaited) return null;
    const { itemId, path } = awaited;
    const key = path ? fsNodeKey(itemId, path) : itemId;
    if (this.isShown(key)) return key;
    // A file that has no row of its own is hidden, on a later page, or makes a skill of its folder.
    const { dirPath } = splitFsPath(path);
    const listing = tree.listings.get(fsNodeKey(itemId, dirPath));
    const isListed = typeof listing?.entries === "string" && !listing.isStale;
    const folderKey = dirPath ? fsNodeKey(itemId, dirPath) : itemId;
    return isListed && this.isShown(folderKey) ? folderKey : null;
  }

  /** The row of a new skill comes after its file, and then the folder stands for that. */
  @computed private get skillOfSelected(): string | null {
    const { items, selection } = this.tree;
    const place = parseFsNodeKey(selection.firstSelectedId ?? "");
    const { dirPath, entryName } = splitFsPath(place?.path ?? "");
    const folderKey = fsNodeKey(place?.containerId ?? "", dirPath);
    return entryName === skillFile && items.skillFolders.has(folderKey) ? folderKey : null;
  }

  @action private end(key: string) {
    this.await(null);
    const list = this.lists.find(({ keys }) => keys.includes(key));
    for (const { selection } of this.lists) {
      if (selection !== list?.selection) selection.clear();
      // The user has opened it from there, maybe beside others.
      else if (!selection.isSelected(key)) selection.show(key);
    }
  }

  @action private await(place: Place | null) {
    this.awaited = place;
  }
}

function placeOf(tab: OpenTab): Place | null {
  if (tab.type === "file") {
    const { containerId, driveItemId, filePath, spaceId } = tab.content;
    if (containerId) return { spaceId, itemId: containerId, path: normalizeFsPath(filePath) };
    return driveItemId ? { spaceId, itemId: driveItemId, path: "" } : null;
  }
  if (tab.type !== "app") return null;
  const { appId, spaceId } = tab.config;
  return appId && spaceId ? { spaceId, itemId: appId, path: "" } : null;
}
