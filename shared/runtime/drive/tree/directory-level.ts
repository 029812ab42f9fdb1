/*
 * Turns the stored listing of one directory into the siblings from which the tree makes its rows.
 * The listing is read as text and split into entries, and each entry is paired with the state that
 * can change beside it, such as being open or a skill. An entry whose state is the same keeps its
 * earlier object, so an update touches few rows. Folders get a level of the same kind, which
 * carries this on downwards.
 */
import { t } from "@lingui/core/macro";
import { compareStructural, computed, computedStruct } from "mobx";
import { narrowed } from "../../narrowed.ts";
import type { FsNodeState } from "../availability.ts";
import {
  type DriveItem,
  type DriveItemType,
  driveItemBranch,
  isHiddenFsName,
} from "../drive-items.ts";
import { fsNodeKey, joinFsPath, LOAD_MORE_KEY_PREFIX } from "../node-keys.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import type { DriveTree } from "./drive-tree.ts";
import { compareEntries, compareNames, ListedEntries, type ListedEntry } from "./listed-entries.ts";
import { driveNodeFlags } from "./node-flags.ts";
import { type RowContent, type Sibling, TreeLevel } from "./tree-level.ts";

/** What can change in a row while its entry stays the same. */
interface EntryState {
  hasChildren: boolean;
  isSkill: boolean;
  below?: FsNodeState;
}

/**
 * Shared by all files and closed folders, whose state needs no lookup in the listings.
 */
const FILE: EntryState = { hasChildren: false, isSkill: false };
const CLOSED: EntryState = { hasChildren: true, isSkill: false };
const CLOSED_SKILL: EntryState = { hasChildren: true, isSkill: true };

interface Entry extends Sibling {
  state: EntryState;
}

/** What makes a folder a skill. The row of the folder, or of the app, stands for it. */
export const SKILL_FILE = "SKILL.md";

/** The entries of one directory of a container. */
export class DirectoryLevel extends TreeLevel {
  private readonly key: string;
  private readonly listed = new ListedEntries();
  /**
   * Keyed by the entry object itself, so a row is reused only while the listing hands out the same
   * object, and is forgotten along with it.
   */
  private readonly known = new WeakMap<ListedEntry, Entry>();

  constructor(
    private readonly tree: DriveTree,
    above: TreeLevel,
    parentKey: string,
    private readonly container: DriveItem,
    private readonly path: string,
  ) {
    super(above, parentKey);
    this.key = fsNodeKey(container.id, path);
  }

  @computed get siblings(): readonly Sibling[] {
    const { showHiddenFiles } = this.tree;
    // A storage container with more pages to come is sorted by the other comparison, so its order
    // can change when the last page arrives.
    const isPaged = this.hasMore && this.container.type === "storage";
    const siblings: Sibling[] = [];
    for (const entry of this.listed.read(this.entries, isPaged ? compareNames : compareEntries)) {
      const sibling = this.siblingOf(entry);
      const isShown = showHiddenFiles || !sibling.content.isHidden;
      // The file that makes a skill stays out even when hidden files are shown.
      if (isShown && !this.isSkillFile(entry.name)) siblings.push(sibling);
    }
    // Added after the sorting, so it stands last.
    if (this.hasMore) siblings.push(this.loadMore);
    return siblings;
  }

  /**
   * Compared by content: a new set with the same keys does not compute the siblings again.
   */
  @computedStruct protected get openKeys(): ReadonlySet<string> {
    return this.tree.expansion.openBelow(this.key);
  }

  protected levelBelow({ key, node }: DriveFlatRow): TreeLevel {
    const { tree, container } = this;
    return this.kept(key, () => new DirectoryLevel(tree, this, key, container, node.fullPath));
  }

  /**
   * A listing that has not arrived reads as empty here, the same as an empty directory.
   */
  @computed private get entries(): string {
    return this.tree.listings.get(this.key)?.entries ?? "";
  }

  @computed private get hasMore(): boolean {
    return this.tree.listings.get(this.key)?.hasMore ?? false;
  }

  private isSkillFile(name: string): boolean {
    // At the top of a skill container any name with this ending counts, such as "my-SKILL.md".
    // Deeper down the name must match exactly and the folder must be a known skill.
    if (!name.endsWith(SKILL_FILE)) return false;
    const isTopOfSkill = this.path === "" && this.container.componentTypes?.includes("skill");
    return isTopOfSkill || (name === SKILL_FILE && this.tree.items.skillFolders.has(this.key));
  }

  /** The same object as before unless something in it has changed. */
  private siblingOf(entry: ListedEntry): Entry {
    const known = this.known.get(entry);
    const path = joinFsPath(this.path, entry.name);
    const key = known?.content.key ?? fsNodeKey(this.container.id, path);
    // Worked out on each pass, even for a known entry, because the folder may have opened or
    // changed since.
    const state = entry.isDir ? this.stateOf(key) : FILE;
    if (known && compareStructural(known.state, state)) return known;
    const sibling = { state, content: this.contentOf(entry, key, path, state) };
    this.known.set(entry, sibling);
    return sibling;
  }

  private stateOf(key: string): EntryState {
    const isSkill = this.tree.items.skillFolders.has(key);
    // A closed folder is taken to have children, so it can be opened before its content is known.
    if (!this.openKeys.has(key)) return isSkill ? CLOSED_SKILL : CLOSED;
    return narrowed(() => {
      // Only a listing that is there and empty says that there are no children; a missing one
      // gives undefined, which counts as having some.
      const hasChildren = this.tree.listings.get(key)?.entries !== "";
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
    // "docs" becomes "docs/", while the top of the container stays empty.
    const parentPath = this.path && `${this.path}/`;
    const containerType = this.container.type as DriveItemType;
    const item = { id: key, path, parentPath, type, name, size, containerType } as const;
    return {
      key,
      node: { key, name, fullPath: path, type, item, ...below },
      flags: driveNodeFlags(item, key, expansion.browsingFiles, items.skillFolders),
      hasChildren,
      isHidden: isHiddenFsName(name),
    };
  }

  /**
   * Dressed up as a file row so that it passes through the same code as the entries; it has no
   * state to compare.
   */
  @computed private get loadMore(): Sibling {
    const { container, path, tree } = this;
    // Container and path are part of the key, so the rows of two directories can't clash.
    const key = `${LOAD_MORE_KEY_PREFIX}${container.id}:${path}:${driveItemBranch(container)}`;
    const fullPath = joinFsPath(path, "__load_more__");
    const name = t`Load more…`;
    const item = { id: key, path: fullPath, parentPath: "", type: "file", name } as const;
    const content = {
      key,
      node: { key, name, fullPath, type: "file", item } as const,
      flags: driveNodeFlags(item, key, tree.expansion.browsingFiles, tree.items.skillFolders),
      hasChildren: false,
      isHidden: false,
    };
    return { content };
  }
}
