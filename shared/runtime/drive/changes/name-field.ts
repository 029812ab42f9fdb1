import { t } from "@lingui/core/macro";
import { action, observable, observableRef, runInAction, when } from "mobx";
import type { FsEntryType } from "../../../sync/fs-entry.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { isHiddenFsName } from "../drive-items.ts";
import { fsNodeKey, joinFsPath, NEW_ENTRY_KEY, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { entryNameFrom, isReservedName } from "./entry-name.ts";

/** What is written comes to the rows by way of the database. */
const ROW_ARRIVAL_MS = 300;

/** What is getting a name: by itself an item of the drive. */
export interface Named {
  /** Of the row that shows the field. */
  rowKey: string;
  /** Empty for what is still to be made. */
  oldName: string;
}

/** A file or folder in a container. */
export interface NamedEntry extends Named {
  containerId: string;
  dirPath: string;
  type: FsEntryType;
}

/**
 * The one field in the tree in which a row gets its name. What is typed stays until it is taken or given up,
 * whatever happens to the rows meanwhile.
 */
export class NameField {
  @observableRef accessor entry: Named | NamedEntry | null = null;
  @observable accessor value = "";
  /** Its name is on its way to the row. */
  private taken: Named | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: RowTree,
  ) {}

  /** Its folder may have been closed meanwhile, or belong to another space. */
  get isInSight(): boolean {
    return this.entry !== null && this.tree.hasRow(this.entry.rowKey);
  }

  /** The new file or folder that is to lie there, if any. */
  newEntryIn(containerId: string, dirPath: string): NamedEntry | null {
    const { entry } = this;
    if (!entry || entry.oldName || !("containerId" in entry)) return null;
    return entry.containerId === containerId && entry.dirPath === dirPath ? entry : null;
  }

  /** Opens the folder with a row for the new one in it; the empty path is the container itself. */
  @action create(containerId: string, dirPath: string, type: FsEntryType) {
    const { expansion, items, selection, warning } = this.tree;
    const folderKey = dirPath ? fsNodeKey(containerId, dirPath) : containerId;
    if (!warning.guard(folderKey)) return;
    const container = items.items.find(({ id }) => id === containerId);
    if (container && !this.tree.showsFiles(container)) expansion.toggleBrowseFiles(containerId);
    expansion.expand(containerId);
    expansion.expand(folderKey);
    this.begin({ containerId, dirPath, oldName: "", type, rowKey: NEW_ENTRY_KEY });
    selection.show(NEW_ENTRY_KEY);
  }

  @action rename(rowKey: string, type: FsEntryType) {
    const place = parseFsNodeKey(rowKey);
    if (!place || !this.tree.warning.guard(rowKey)) return;
    const { dirPath, entryName: oldName } = splitFsPath(place.path);
    this.begin({ containerId: place.containerId, dirPath, oldName, type, rowKey });
  }

  @action renameItem(itemId: string, oldName: string) {
    this.begin({ rowKey: itemId, oldName });
  }

  @action update(value: string) {
    this.value = value;
  }

  @action cancel() {
    this.entry = null;
  }

  /** Takes the name, or tells below the row why not. Who only leaves an empty field gives it up. */
  async finish({ isLeaving = false } = {}): Promise<void> {
    const { entry } = this;
    if (!entry || entry === this.taken) return;
    if (!("containerId" in entry)) return this.finishItem(entry);
    if (!this.tree.warning.guard(entry.rowKey)) return;
    const { containerId, dirPath, oldName, type } = entry;
    const name = entryNameFrom(this.value);
    const isUnchanged = oldName ? !name || name === oldName : !name && isLeaving;
    if (isUnchanged) return this.cancel();
    if (!name) return this.refuse(t`Name cannot be empty`);
    if (isReservedName(name)) return this.refuse(t`This name cannot be used`);
    const isTaken = await this.runtime.drive.cache.fs.hasEntry(containerId, dirPath, name);
    // It may have been given up meanwhile, or finished by another key.
    if (this.entry !== entry || entry === this.taken) return;
    if (isTaken) return this.refuse(t`Name already exists`);

    const path = joinFsPath(dirPath, name);
    const key = fsNodeKey(containerId, path);
    const { changes, selection, showHiddenFiles } = this.tree;
    runInAction(() => {
      // It would seem lost.
      if (isHiddenFsName(name) && !showHiddenFiles) this.tree.toggleHiddenFiles();
      if (!oldName) selection.show(key);
    });
    const change = oldName
      ? changes.rename(containerId, joinFsPath(dirPath, oldName), path)
      : changes.create(containerId, dirPath, name, type);
    await this.closeOnce(entry, () => this.tree.hasRow(key));
    await change;
  }

  /** Without a network too. Under a name that is refused, the item has its old one again. */
  private async finishItem(entry: Named): Promise<void> {
    const { rowKey, oldName } = entry;
    const { itemChanges, items } = this.tree;
    const name = entryNameFrom(this.value);
    if (isReservedName(name)) return this.refuse(t`This name cannot be used`);
    if (!name || name === oldName) return this.cancel();
    this.taken = entry;
    const isRenamed = await itemChanges.rename(rowKey, name);
    await this.closeOnce(entry, () => {
      return !isRenamed || items.items.some((item) => item.id === rowKey && item.name === name);
    });
  }

  /** If the field went before the row has its name, the old one would flash up. */
  private async closeOnce(entry: Named, isShown: () => boolean): Promise<void> {
    this.taken = entry;
    await when(isShown, { timeout: ROW_ARRIVAL_MS }).catch(() => {});
    if (this.entry === entry) this.cancel();
  }

  private begin(entry: Named | NamedEntry) {
    this.entry = entry;
    this.value = entry.oldName;
  }

  private refuse(reason: string) {
    if (this.entry) this.tree.warning.show(this.entry.rowKey, reason);
  }
}
