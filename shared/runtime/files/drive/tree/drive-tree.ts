import { action, computed, computedStruct, observable, observableRef } from "mobx";
import type { Directory } from "../../../../sync/queries/fs-listings.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { DriveFolderPinConfig } from "../../../workspace/sidebar/sidebar-pins.ts";
import { type FsNodeState, isBlocked, obstacleOf } from "../availability.ts";
import { FileChanges } from "../changes/file-changes.ts";
import { NameField } from "../changes/name-field.ts";
import { DriveDragging } from "../dragging/drive-dragging.ts";
import { DropQuestion } from "../dragging/drop-question.ts";
import { type DriveItem, isBrowsableContainer } from "../drive-items.ts";
import { DriveItemChanges } from "../items/drive-item-changes.ts";
import { MountChanges } from "../mounts/mount-changes.ts";
import { fsNodeKey, parseFsNodeKey } from "../node-keys.ts";
import { RowCommands } from "../row-commands.ts";
import { DriveReveal } from "../selection/drive-reveal.ts";
import { DriveSelection } from "../selection/drive-selection.ts";
import type { SkillFolder } from "../skill-folder/skill-folder.ts";
import { DriveTrash } from "../trash/drive-trash.ts";
import { TrashedFiles } from "../trash/trashed-files.ts";
import { DriveUploads } from "../uploads/drive-uploads.ts";
import { DirectoryListings } from "./directory-listings.ts";
import { DirectoryLoader } from "./directory-loader.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import { ItemIndex } from "./item-index.ts";
import { ItemLevel } from "./item-level.ts";
import { PinnedFolder } from "./pinned-folder.ts";
import { RowWarning } from "./row-warning.ts";
import { TreeExpansion } from "./tree-expansion.ts";

/**
 * The items and files of the open space as rows, in the order in which they stand. While there is a tree, its
 * open directories are kept up to date.
 */
export class DriveTree {
  @observable accessor showHiddenFiles = false;
  /** Of which the user reads more. */
  @observableRef accessor infoItem: DriveItem | null = null;
  readonly expansion: TreeExpansion;
  readonly items: ItemIndex;
  readonly listings: DirectoryListings;
  readonly loader: DirectoryLoader;
  readonly warning: RowWarning;
  readonly selection = new DriveSelection(() => this.keys);
  readonly reveal: DriveReveal;
  /** Of files and folders in containers. */
  readonly changes: FileChanges;
  readonly itemChanges: DriveItemChanges;
  readonly trash: DriveTrash;
  readonly nameField: NameField;
  readonly uploads: DriveUploads;
  readonly mounts: MountChanges;
  readonly commands: RowCommands;
  readonly dragging = new DriveDragging(this);
  readonly dropQuestion = new DropQuestion();
  readonly base = "root";
  /** Other lists of files that are open beside the tree. */
  readonly folders = observable.set<SkillFolder>([], { deep: false });
  private readonly top = new ItemLevel(this);
  private readonly pinnedFolders = new Map<string, PinnedFolder>();

  constructor(private readonly runtime: AppRuntime) {
    this.changes = new FileChanges(runtime, this);
    this.nameField = new NameField(runtime, this, "drive");
    this.uploads = new DriveUploads(runtime, this.changes);
    this.mounts = new MountChanges(runtime);
    this.commands = new RowCommands(runtime, this);
    this.expansion = new TreeExpansion(runtime);
    this.items = new ItemIndex(runtime);
    this.warning = new RowWarning(runtime);
    this.itemChanges = new DriveItemChanges(runtime, this.warning);
    this.trash = new DriveTrash(
      runtime,
      this.itemChanges,
      new TrashedFiles(runtime, this.changes, this.itemChanges.leavingIds),
      this.warning,
      this.dragging,
    );
    this.listings = new DirectoryListings(runtime, () => this.shownDirectories);
    this.loader = new DirectoryLoader(
      runtime,
      this.listings,
      () => this.directories,
      (key) => this.onDirectoryGone(key),
    );
    this.loader.init();
    this.reveal = new DriveReveal(runtime, this);
    this.nameField.init();
  }

  close() {
    this.dragging.end();
    this.nameField.close();
    this.reveal.close();
    this.loader.close();
    this.listings.close();
    this.items.close();
    this.expansion.close();
    this.warning.dismiss();
  }

  /** Nothing is known of the space yet: an empty tree would be wrong. */
  @computed get isLoading(): boolean {
    const { drive, syncStatus } = this.runtime;
    const hasItems = drive.data.activeRawRows.length > 0;
    return !drive.data.isRead || (!hasItems && !syncStatus.hasSynced);
  }

  @computed get rows(): readonly DriveFlatRow[] {
    try {
      return this.top.rows;
    } catch (error) {
      // One odd row must not take the sidebar with it.
      this.runtime.logger.error("drive", "The tree can't be built:", error);
      return [];
    }
  }

  /** Of the rows. */
  @computed get keys(): readonly string[] {
    return this.rows.map(({ key }) => key);
  }

  /** The same one for whoever asks. */
  pinnedFolder(itemId: string): PinnedFolder {
    const folder = this.pinnedFolders.get(itemId) ?? new PinnedFolder(this, itemId);
    this.pinnedFolders.set(itemId, folder);
    return folder;
  }

  /** The folders that stand above the tree. */
  @computed get pinnedFoldersShown(): readonly PinnedFolder[] {
    const pins = this.runtime.panes.sidebarPins.sectionItems.map(({ config }) => config);
    const folders = pins.filter(({ type }) => type === "drive-folder") as DriveFolderPinConfig[];
    return folders.map(({ driveItemId }) => this.pinnedFolder(driveItemId));
  }

  /** With those of pinned folders. */
  @computed get allRows(): readonly DriveFlatRow[] {
    const folders = this.pinnedFoldersShown;
    return folders.length > 0 ? this.rows.concat(...folders.map(({ rows }) => rows)) : this.rows;
  }

  hasRow(key: string): boolean {
    return this.allRows.some((row) => row.key === key);
  }

  isExpanded(key: string): boolean {
    return this.expansion.isExpanded(key);
  }

  toggleExpanded(key: string) {
    if (this.wakeComputerOf(key)) return this.expansion.expand(key);
    this.expansion.toggle(key);
    if (this.isExpanded(key)) this.lookInto(key);
  }

  /** Other files lie in the container now. */
  collapseDirectories(containerId: string) {
    for (const { expansion } of [this, ...this.folders]) expansion.collapseDirectories(containerId);
  }

  /** The user has opened the row. */
  lookInto(key: string) {
    this.loader.retryFailed();
    const place = parseFsNodeKey(key);
    if (!place) return;
    const { containerId, path } = place;
    // What the user looks into stays in the cache.
    const { drive, fs } = this.runtime;
    drive.cache.fs.readCachedState(containerId, path).catch(() => {});
    // In a folder of this device, nobody tells what tools write into "build".
    const container = this.items.items.find(({ id }) => id === containerId);
    if (container && this.mounts.localPathOf(container))
      fs.loadDirectory(containerId, path).catch(() => {});
  }

  /** What is open, selected or getting a name stays so under its new key. */
  @action followMoves(moves: ReadonlyMap<string, string>) {
    for (const { expansion, nameField, selection } of [this, ...this.folders]) {
      expansion.move(moves);
      selection.move(moves);
      nameField.followMoves(moves);
    }
  }

  /** Answers what opens these rows again, and those below them, as they are now. */
  rememberOpen(keys: readonly string[]): () => void {
    const lists = [this, ...this.folders].map(({ expansion }) => {
      return { expansion, open: expansion.openWithin(keys) };
    });
    return () => {
      for (const { expansion, open } of lists) for (const key of open) expansion.expand(key);
    };
  }

  @action toggleHiddenFiles() {
    this.showHiddenFiles = !this.showHiddenFiles;
  }

  @action showInfo(item: DriveItem | null) {
    this.infoItem = item;
  }

  /** Loads the next page of a directory, given the row "Load more…" at its end. Never fails. */
  async loadMore({ key, parentKey = "" }: DriveFlatRow): Promise<void> {
    if (!this.warning.guard(key)) return;
    const { containerId, path } = parseFsNodeKey(parentKey) ?? { containerId: parentKey, path: "" };
    await this.runtime.fs.loadNextPage(containerId, path).catch(() => {});
  }

  /** Whether files show below the item. Those of an app do when the user asked for them, or when it is a skill. */
  showsFiles(item: DriveItem): boolean {
    const hasDrafts = item.type === "app" && this.items.hasItemsInside(item);
    return !hasDrafts && isBrowsableContainer(item, this.expansion.browsingFiles);
  }

  /** How the files of a container stand. */
  stateOf(item: DriveItem): FsNodeState {
    const obstacle = this.obstacleTo(item);
    return obstacle.fsStatus ? obstacle : this.loader.nodeStateOf(fsNodeKey(item.id, ""));
  }

  /** What keeps the files of a container from being asked for. */
  obstacleTo(item: DriveItem): FsNodeState {
    const { computer, computerSettings, syncStatus } = this.runtime;
    const computerId = item.checkoutComputerId || item.computerId;
    // This device reads its own folders.
    if (computer.fs && item.mountPath && computerId === computer.deviceComputerId) return {};
    const row = computerSettings.displayComputers.find(({ id }) => id === computerId);
    const isRemoved = !row && computerSettings.isRead && syncStatus.hasSynced;
    const state = isRemoved ? "unlinked" : row && computerSettings.displayState(row.id);
    // It is also out of reach while it is being repaired or updated.
    const isOff = row?.connection_state === "offline" && state !== "unlinked" && state !== "waking";
    return obstacleOf(item, isOff ? "offline" : state);
  }

  /** The files of a computer of the cloud that sleeps show once it is up. Answers whether the item has such files. */
  wakeComputerOf(itemId: string): boolean {
    const item = this.items.items.find(({ id }) => id === itemId);
    const isAsleep = item && this.obstacleTo(item).fsUnavailableReason === "offline";
    if (!isAsleep) return false;
    const computerId = item.checkoutComputerId || item.computerId || "";
    void this.runtime.computerSettings.wakeIfAsleep(computerId);
    return true;
  }

  computerLabel({ computerId }: DriveItem): string | undefined {
    return this.runtime.computerSettings.computerLabelMap.get(computerId ?? "");
  }

  /** Pinned items stand above the tree. */
  isPinned(itemId: string): boolean {
    return this.runtime.panes.sidebarPins.isDriveItemPromoted(itemId);
  }

  /** A folder that is being moved is not there yet for the service. */
  private onDirectoryGone(key: string) {
    const { containerId = "" } = parseFsNodeKey(key) ?? {};
    if (this.changes.isBusy(containerId)) return;
    for (const { expansion } of [this, ...this.folders]) expansion.collapse(key);
  }

  /** The roots of all containers that can be reached, and the open directories in them. */
  @computedStruct private get directories(): readonly Directory[] {
    return this.directoriesIn((item) => !isBlocked(item, this.obstacleTo(item)));
  }

  /** The rows around a name that is being typed stay when the computer that has the files is gone. */
  @computedStruct private get shownDirectories(): readonly Directory[] {
    const { nameField } = this;
    return this.directoriesIn(
      (item) => nameField.isNamingIn(item.id) || !isBlocked(item, this.obstacleTo(item)),
    );
  }

  private directoriesIn(isWanted: (container: DriveItem) => boolean): readonly Directory[] {
    const folders = [...this.folders];
    const besides = folders.flatMap(({ key, expansion }) => [key, ...expansion.expandedKeys]);
    const opened = [...new Set([...this.expansion.expandedKeys, ...besides])]
      .map(parseFsNodeKey)
      .filter((place) => place !== null);
    const isShown = (item: DriveItem) =>
      this.showsFiles(item) || folders.some(({ place }) => place.containerId === item.id);
    const containers = this.items.items.filter((item) => isShown(item) && isWanted(item));
    return containers.flatMap(({ id }) => [
      { containerId: id, path: "" },
      ...opened.filter(({ containerId, path }) => path && containerId === id),
    ]);
  }
}
