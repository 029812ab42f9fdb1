import { t } from "@lingui/core/macro";
import { action, observable, observableRef, reaction, runInAction, when } from "mobx";
import type { FsEntryType } from "../../../../sync/fs-entry.ts";
import { computerOffline } from "../../../../types/failure-codes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { codeText } from "../../../ground/api/failure-text.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { isBlocked } from "../availability.ts";
import { isHiddenFsName } from "../drive-items.ts";
import {
  fsNodeKey,
  joinFsPath,
  movedAmong,
  newEntryKey,
  parseFsNodeKey,
  splitFsPath,
} from "../node-keys.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { entryNameFrom, isReservedName } from "./entry-name.ts";

/** What is written comes to the rows by way of the database. */
const rowArrivalMs = 300;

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

/** A name that is being typed, for the next page. */
interface KeptName {
  entry: Named | NamedEntry;
  value: string;
}

/**
 * The one field in the tree in which a row gets its name. What is typed stays until it is taken or given up,
 * whatever happens to the rows or the page meanwhile. Each space has its own.
 */
export class NameField {
  @observableRef accessor entry: Named | NamedEntry | null = null;
  @observable accessor value = "";
  /** It was begun before the page, or the space, was opened: the user may be writing elsewhere by now. */
  isTakenBack = false;
  /** Its name is on its way to the row. */
  private taken: Named | null = null;
  /** Whether its name will do is still looked up. */
  private checked: Named | null = null;
  private stopFollowing: Disposer = () => {};

  /** `place` tells the trees of a space apart. */
  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: RowTree,
    private readonly place: string,
  ) {}

  init() {
    const { session, space } = this.runtime;
    this.stopFollowing = reaction(
      () => [session.user?.id, space.currentSpaceId].join(),
      () => this.takeBack(),
      { fireImmediately: true },
    );
  }

  close() {
    this.stopFollowing();
  }

  /** Whether a name is being typed. Its folder may have been closed meanwhile, or belong to another space. */
  get isInSight(): boolean {
    const { checked, entry, taken } = this;
    const isTyped = entry !== null && entry !== taken && entry !== checked;
    return isTyped && this.tree.hasRow(entry.rowKey);
  }

  /** Whether something in the container gets its name. */
  isNamingIn(containerId: string): boolean {
    const { entry } = this;
    return entry !== null && "containerId" in entry && entry.containerId === containerId;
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
    this.begin({ containerId, dirPath, oldName: "", type, rowKey: newEntryKey });
    selection.show(newEntryKey);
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
    this.keep();
  }

  @action cancel() {
    this.entry = null;
    this.keep();
  }

  /** Somebody else has moved the file, or a folder above it. */
  @action followMoves(moves: ReadonlyMap<string, string>) {
    const { entry, value } = this;
    if (!entry || entry === this.taken || !("containerId" in entry)) return;
    const { containerId, dirPath, oldName } = entry;
    const key = fsNodeKey(containerId, joinFsPath(dirPath, oldName));
    const rowKey = movedAmong(key, moves);
    const { path } = parseFsNodeKey(rowKey) ?? {};
    if (path === undefined || rowKey === key) return;
    if (oldName) {
      const { dirPath, entryName } = splitFsPath(path);
      this.entry = { ...entry, rowKey, dirPath, oldName: entryName };
      if (value === oldName) this.value = entryName;
    } else {
      this.entry = { ...entry, dirPath: path };
    }
    this.keep();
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
    const container = this.tree.items.items.find(({ id }) => id === containerId);
    if (container && isBlocked(container, this.tree.obstacleTo(container))) {
      return this.refuse(codeText(computerOffline));
    }
    this.checked = entry;
    const taken = await this.runtime.fs.findTaken(containerId, dirPath, [name]).finally(() => {
      this.checked = null;
    });
    // It may have been given up meanwhile, or finished by another key.
    if (this.entry !== entry || entry === this.taken) return;
    if (taken.size > 0) return this.refuse(t`Name already exists`);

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

  /** Without a network too. */
  private async finishItem(entry: Named): Promise<void> {
    const { rowKey, oldName } = entry;
    const { itemChanges, items } = this.tree;
    const name = entryNameFrom(this.value);
    if (isReservedName(name)) return this.refuse(t`This name cannot be used`);
    if (!name || name === oldName) return this.cancel();
    this.taken = entry;
    if (await itemChanges.rename(rowKey, name)) {
      const hasName = () => items.items.some((item) => item.id === rowKey && item.name === name);
      return this.closeOnce(entry, hasName);
    }
    this.taken = null;
  }

  /** If the field went before the row has its name, the old one would flash up. */
  private async closeOnce(entry: Named, isShown: () => boolean): Promise<void> {
    this.taken = entry;
    await when(isShown, { timeout: rowArrivalMs }).catch(() => {});
    if (this.entry === entry) this.cancel();
  }

  private begin(entry: Named | NamedEntry) {
    this.entry = entry;
    this.value = entry.oldName;
    this.isTakenBack = false;
    this.keep();
  }

  private keep() {
    const { entry, keptNames, keptId, value } = this;
    if (entry && value !== entry.oldName) keptNames.put(keptId, { entry, value });
    else if (keptNames.get(keptId)) keptNames.remove(keptId);
  }

  @action private takeBack() {
    const kept = this.keptNames.get(this.keptId);
    this.entry = kept?.entry ?? null;
    this.value = kept?.value ?? "";
    this.isTakenBack = true;
  }

  private get keptNames() {
    const { session, unsent } = this.runtime;
    return unsent.entriesOf<KeptName>(`${session.user?.id}`, "names");
  }

  private get keptId(): string {
    return `${this.runtime.space.currentSpaceId}:${this.place}`;
  }

  private refuse(reason: string) {
    if (this.entry) this.tree.warning.show(this.entry.rowKey, reason);
  }
}
