/*
 * Shows one directory of a container as a small tree of its own, with a selection, expansion, name
 * field and commands apart from those of the drive. Listings, items, changes and uploads are the
 * drive's own objects, so both views work on the same state. Once opened, it joins the drive's
 * folders and waits for the row of the given file to select it; closing ends both. Its rows come
 * from a directory level that exists as soon as the container is among the drive's items.
 */
import { action, computed, when } from "mobx";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { NameField } from "../changes/name-field.ts";
import { DriveDragging } from "../dragging/drive-dragging.ts";
import { DropQuestion } from "../dragging/drop-question.ts";
import type { DriveItem } from "../drive-items.ts";
import { type FsPlace, fsNodeKey } from "../node-keys.ts";
import { RowCommands } from "../row-commands.ts";
import { DriveSelection } from "../selection/drive-selection.ts";
import { DirectoryLevel } from "../tree/directory-level.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import type { DriveTree } from "../tree/drive-tree.ts";
import { driveNodeFlags } from "../tree/node-flags.ts";
import { OpenRows } from "../tree/open-rows.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { RowWarning } from "../tree/row-warning.ts";

const noKeys: ReadonlySet<string> = new Set();

/** What lies beside a SKILL.md as rows. All but these is the drive's, which loads what is open here too. */
export class SkillFolder implements RowTree {
  readonly key: string;
  readonly changes: DriveTree["changes"];
  readonly itemChanges: DriveTree["itemChanges"];
  readonly items: DriveTree["items"];
  readonly listings: DriveTree["listings"];
  readonly loader: DriveTree["loader"];
  readonly mounts: DriveTree["mounts"];
  readonly trash: DriveTree["trash"];
  readonly uploads: DriveTree["uploads"];
  readonly expansion = new OpenRows();
  /**
   * The keys are read lazily: they depend on the items, which the constructor body sets after this
   * field is built.
   */
  readonly selection = new DriveSelection(() => this.keys);
  readonly warning: RowWarning;
  readonly nameField: NameField;
  readonly commands: RowCommands;
  readonly dragging = new DriveDragging(this);
  readonly dropQuestion = new DropQuestion();

  /**
   * Does nothing until open replaces it, so that close can run without an earlier open.
   */
  private stopWaiting = () => {};

  /** The empty path of a place is the container itself. `openPath` is that of the SKILL.md. */
  constructor(
    runtime: AppRuntime,
    private readonly drive: DriveTree,
    readonly place: FsPlace,
    private readonly openPath: string,
  ) {
    this.key = fsNodeKey(place.containerId, place.path);
    this.changes = drive.changes;
    this.itemChanges = drive.itemChanges;
    this.items = drive.items;
    this.listings = drive.listings;
    this.loader = drive.loader;
    this.mounts = drive.mounts;
    this.trash = drive.trash;
    this.uploads = drive.uploads;
    this.warning = new RowWarning(runtime);
    this.nameField = new NameField(runtime, this, this.key);
    this.commands = new RowCommands(runtime, this);
  }

  /** From here on its open directories are loaded. */
  @action open() {
    this.drive.folders.add(this);
    this.nameField.init();
    const openKey = fsNodeKey(this.place.containerId, this.openPath);
    // Runs once, when the row of the SKILL.md arrives or something is selected before that; in the
    // second case the effect leaves that selection alone.
    this.stopWaiting = when(
      () => this.selection.hasSelection || this.hasRow(openKey),
      () => this.selection.hasSelection || this.selection.select(openKey),
    );
  }

  @action close() {
    // Otherwise a row that arrives after closing would still be selected.
    this.stopWaiting();
    this.nameField.close();
    this.drive.folders.delete(this);
    this.dragging.end();
    this.warning.dismiss();
  }

  @computed get rows(): readonly DriveFlatRow[] {
    return this.top?.rows ?? [];
  }

  get allRows(): readonly DriveFlatRow[] {
    return this.rows;
  }

  @computed get keys(): readonly string[] {
    return this.rows.map(({ key }) => key);
  }

  /** A directory that can't be listed is not waited for. */
  get isLoading(): boolean {
    const { container, key } = this;
    if (!container) return true;
    const isListed = typeof this.listings.get(key)?.entries === "string";
    // Spreading a missing state adds nothing. The obstacle comes second, so its fsStatus, where it
    // has one, overrides that of the directory. With "unavailable" and no listing the answer is
    // false.
    const { fsStatus } = { ...this.loader.nodeStateOf(key), ...this.obstacleTo(container) };
    return !isListed && fsStatus !== "unavailable";
  }

  /** The folder itself has no row among the others. */
  @computed get base(): DriveFlatRow {
    // Built by hand in the shape of a row: the item takes the key as its id, and containerType is
    // undefined while the container is not there.
    const { key, place } = this;
    const name = lastPathSegment(place.path);
    const containerType = this.container?.type as DriveItem["containerType"];
    const item = {
      id: key,
      path: place.path,
      parentPath: "",
      type: "folder",
      name,
      containerType,
    } as const;
    return {
      key,
      node: { key, name, fullPath: place.path, type: "folder", item },
      flags: driveNodeFlags(item, key, noKeys, noKeys),
      depth: 0,
      isExpanded: true,
      hasChildren: true,
      isHidden: false,
      isFirst: true,
      isLast: true,
      ancestorIsLast: [],
    };
  }

  get showHiddenFiles(): boolean {
    return this.drive.showHiddenFiles;
  }

  hasRow(key: string): boolean {
    return this.keys.includes(key);
  }

  isExpanded(key: string): boolean {
    return this.expansion.isExpanded(key);
  }

  toggleExpanded(key: string) {
    this.expansion.toggle(key);
    // Asked after the toggle, so the drive looks into a directory when it opens and not when it
    // closes.
    if (this.isExpanded(key)) this.drive.lookInto(key);
  }

  toggleHiddenFiles() {
    this.drive.toggleHiddenFiles();
  }

  loadMore(row: DriveFlatRow): Promise<void> {
    // Where a row names no parent, as the folder has no row here, the folder's own key takes that
    // place.
    return this.drive.loadMore({ ...row, parentKey: row.parentKey ?? this.key });
  }

  showInfo(item: DriveItem | null) {
    this.drive.showInfo(item);
  }

  /** The files of an app show here whether or not the user browses them in the drive. */
  showsFiles(): boolean {
    return true;
  }

  obstacleTo(item: DriveItem) {
    return this.drive.obstacleTo(item);
  }

  isPinned(itemId: string): boolean {
    return this.drive.isPinned(itemId);
  }

  @computed private get container(): DriveItem | undefined {
    return this.items.items.find(({ id }) => id === this.place.containerId);
  }

  /**
   * Without the container there are no rows yet. MobX keeps the level while something observes it,
   * and builds another when the container becomes a different object.
   */
  @computed private get top(): DirectoryLevel | null {
    const { container, place } = this;
    return container ? new DirectoryLevel(this, null, "", container, place.path) : null;
  }
}
