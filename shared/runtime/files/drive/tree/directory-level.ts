/*
 * Turns the cached listing of one directory into the rows of a tree level, and makes a level of
 * the same kind for each folder below. The listing arrives as one string, ListedEntries reads
 * entries from it, and siblingOf gives each entry its row, which is kept while its state stays
 * equal. Hidden names and skill files are left out on the way. A row for a new name may stand
 * before the entries and one for further pages after them. Listings, open folders and loading
 * states are all read from the shared tree, so a change there reaches the rows through MobX.
 */
import { t } from "@lingui/core/macro";
import { compareStructural, computed, computedStruct } from "mobx";
import { narrowed } from "../../../ground/stores/narrowed.ts";
import type { FsNodeState } from "../availability.ts";
import {
  type DriveItem,
  type DriveItemType,
  driveItemBranch,
  isHiddenFsName,
} from "../drive-items.ts";
import { fsNodeKey, joinFsPath, LOAD_MORE_KEY_PREFIX, parseFsNodeKey } from "../node-keys.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import { ListedEntries, type ListedEntry } from "./listed-entries.ts";
import { driveNodeFlags } from "./node-flags.ts";
import type { RowTree } from "./row-tree.ts";
import { type RowContent, type Sibling, TreeLevel } from "./tree-level.ts";

/** What can change in a row while its entry stays the same. */
interface EntryState {
  hasChildren: boolean;
  isSkill: boolean;
  /**
   * Set for open folders only: whether their own listing is loading or unavailable.
   */
  below?: FsNodeState;
}

const fileState: EntryState = { hasChildren: false, isSkill: false };
const closedState: EntryState = { hasChildren: true, isSkill: false };
const closedSkill: EntryState = { hasChildren: true, isSkill: true };

interface Entry extends Sibling {
  state: EntryState;
}

/** What makes a folder a skill. The row of the folder, or of the app, stands for it. */
export const skillFile = "SKILL.md";

/** The entries of one directory of a container. */
export class DirectoryLevel extends TreeLevel {
  private readonly key: string;
  private readonly listed = new ListedEntries();
  /**
   * Held weakly by entry, so a row can be freed together with the entry it was made for.
   */
  private readonly known = new WeakMap<ListedEntry, Entry>();

  constructor(
    private readonly tree: RowTree,
    above: TreeLevel | null,
    parentKey: string,
    private readonly container: DriveItem,
    private readonly path: string,
  ) {
    super(above, parentKey);
    // Listings, open folders and skill folders are all looked up by this key, so it has to come
    // from fsNodeKey.
    this.key = fsNodeKey(container.id, path);
  }

  @computed get siblings(): readonly Sibling[] {
    const { showHiddenFiles } = this.tree;
    const siblings: Sibling[] = this.newEntry ? [this.newEntry] : [];
    for (const entry of this.listed.read(this.entries)) {
      const sibling = this.siblingOf(entry);
      const isShown = showHiddenFiles || !sibling.content.isHidden;
      // The skill file stays out even when hidden files are shown.
      if (isShown && !this.isSkillFile(entry.name)) siblings.push(sibling);
    }
    if (this.hasMore) siblings.push(this.loadMore);
    return siblings;
  }

  /**
   * Compared by content, so a new set with the same keys does not make the rows of this directory
   * be worked out again.
   */
  @computedStruct protected get openKeys(): ReadonlySet<string> {
    return this.tree.expansion.openBelow(this.key);
  }

  protected levelBelow({ key, node }: DriveFlatRow): TreeLevel {
    const { tree, container } = this;
    return this.kept(key, () => new DirectoryLevel(tree, this, key, container, node.fullPath));
  }

  @computed private get entries(): string {
    // A directory that is not cached or not yet read counts as empty here, while stateOf tells
    // these cases apart.
    return this.tree.listings.get(this.key)?.entries ?? "";
  }

  @computed private get hasMore(): boolean {
    return this.tree.listings.get(this.key)?.hasMore ?? false;
  }

  private isSkillFile(name: string): boolean {
    if (!name.endsWith(skillFile)) return false;
    // At the top of a skill container a longer name counts too: "my-SKILL.md" is left out there,
    // but in a skill folder further down only "SKILL.md" itself is.
    const isTopOfSkill = this.path === "" && this.container.componentTypes?.includes("skill");
    return isTopOfSkill || (name === skillFile && this.tree.items.skillFolders.has(this.key));
  }

  /** The same object as before unless something in it has changed. */
  private siblingOf(entry: ListedEntry): Entry {
    const known = this.known.get(entry);
    const path = joinFsPath(this.path, entry.name);
    const key = known?.content.key ?? fsNodeKey(this.container.id, path);
    const state = entry.isDir ? this.stateOf(key) : fileState;
    // Only the state is compared, so whatever may change in a row while its entry stays has to be
    // part of EntryState.
    if (known && compareStructural(known.state, state)) return known;
    const sibling = { state, content: this.contentOf(entry, key, path, state) };
    this.known.set(entry, sibling);
    return sibling;
  }

  private stateOf(key: string): EntryState {
    const isSkill = this.tree.items.skillFolders.has(key);
    // A closed folder counts as having children without a look at its listing, so it does not
    // depend on the listing or the loader until it is opened.
    if (!this.openKeys.has(key)) return isSkill ? closedSkill : closedState;
    return narrowed(() => {
      const { path = "" } = parseFsNodeKey(key) ?? {};
      const isGettingOne = this.tree.nameField.newEntryIn(this.container.id, path) !== null;
      // Only a listing that was read and is "" means an empty folder. Undefined and null also
      // differ from "", so a folder still being loaded keeps its arrow.
      const hasChildren = isGettingOne || this.tree.listings.get(key)?.entries !== "";
      return { isSkill, hasChildren, below: this.tree.loader.nodeStateOf(key) };
    }, compareStructural);
  }

  private contentOf(
    { name, isDir, size }: ListedEntry,
    key: string,
    path: string,
    { below, hasChildren }: EntryState,
  ): RowContent {
    const { expansion, items } = this.tree;
    const type = isDir ? "folder" : "file";
    // For "docs/guide" this is "docs/guide/", and at the top of the container it stays empty.
    const parentPath = this.path && `${this.path}/`;
    const containerType = this.container.type as DriveItemType;
    const item = { id: key, path, parentPath, type, name, size, containerType } as const;
    // Files and closed folders have no `below`, and spreading undefined adds nothing.
    return {
      key,
      node: { key, name, fullPath: path, type, item, ...below },
      flags: driveNodeFlags(item, key, expansion.browsingFiles, items.skillFolders),
      hasChildren,
      isHidden: isHiddenFsName(name),
    };
  }

  /** The row in which a new file or folder gets its name stands first, whatever is read meanwhile. */
  @computed private get newEntry(): Sibling | null {
    const { container, path, tree } = this;
    const entry = tree.nameField.newEntryIn(container.id, path);
    if (!entry) return null;
    return this.rowWithoutEntry(entry.rowKey, "", entry.type === "dir" ? "folder" : "file");
  }

  @computed private get loadMore(): Sibling {
    const { container, path } = this;
    const key = `${LOAD_MORE_KEY_PREFIX}${container.id}:${path}:${driveItemBranch(container)}`;
    return this.rowWithoutEntry(key, t`Load more…`, "file");
  }

  private rowWithoutEntry(key: string, name: string, type: "file" | "folder"): Sibling {
    const { expansion, items } = this.tree;
    // A new entry has no name yet, so the path ends in the key instead.
    const fullPath = joinFsPath(this.path, key);
    const item = { id: key, path: fullPath, parentPath: "", type, name } as const;
    const content = {
      key,
      node: { key, name, fullPath, type, item } as const,
      flags: driveNodeFlags(item, key, expansion.browsingFiles, items.skillFolders),
      hasChildren: false,
      isHidden: false,
    };
    return { content };
  }
}
