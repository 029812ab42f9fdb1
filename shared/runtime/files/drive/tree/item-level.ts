/*
 * Builds one level of the tree out of items: which stand here, in what order, and what opens below
 * each. `siblings` describes every item through `contentOf`, reusing the earlier object where
 * nothing differs, and `levelBelow` picks either a level of files or another level of items. Both
 * ask `showsFiles`, so the children a row promises and the level it opens are of the same kind.
 * The tree supplies the shared state, such as expansion, listings and pins.
 */
import { compareStructural, computed, computedStruct } from "mobx";
import { compareTexts } from "../../../../locale/lists.ts";
import { driveTypePriority } from "../../../../sync/drive-item-paths.ts";
import { narrowed } from "../../../ground/stores/narrowed.ts";
import { isBlocked } from "../availability.ts";
import { type DriveItem, isHiddenFsName, shownItemName } from "../drive-items.ts";
import { fsNodeKey, normalizeFsPath, splitFsPath } from "../node-keys.ts";
import { DirectoryLevel, skillFile } from "./directory-level.ts";
import type { DriveFlatRow, DriveTreeNode } from "./drive-row.ts";
import type { DriveTree } from "./drive-tree.ts";
import { entriesIn } from "./listed-entries.ts";
import { driveNodeFlags } from "./node-flags.ts";
import { type RowContent, type Sibling, TreeLevel } from "./tree-level.ts";

/** The items of the drive in one folder, or in one other item. */
export class ItemLevel extends TreeLevel {
  private known: ReadonlyMap<string, Sibling> = new Map();

  /**
   * With the defaults this is the top level: no item above, and an empty parent path to look up.
   */
  constructor(
    protected readonly tree: DriveTree,
    above: TreeLevel | null = null,
    private readonly parentItemId = "",
    private readonly parentPath = "",
  ) {
    super(above, parentItemId);
  }

  @computed get siblings(): readonly Sibling[] {
    const siblings = this.items.map((item) => {
      const [content, known] = [this.contentOf(item), this.known.get(item.id)];
      // The old object is handed on when its content is equal, so that code comparing by reference
      // sees no change.
      return known && compareStructural(known.content, content) ? known : { content };
    });
    this.known = new Map(siblings.map((sibling) => [sibling.content.key, sibling]));
    // Sorting in place is fine here, as `map` has just made this array.
    return siblings.sort(({ content: a }, { content: b }) => compareNodes(a.node, b.node));
  }

  protected get items(): readonly DriveItem[] {
    return (
      this.tree.items
        .itemsIn(this.parentPath, this.parentItemId)
        // Items without a path have no place, and the pinned ones have theirs above the tree.
        .filter(({ id, path }) => normalizeFsPath(path) && !this.tree.isPinned(id))
    );
  }

  @computedStruct protected get openKeys(): ReadonlySet<string> {
    return this.tree.expansion.openBelow(null);
  }

  protected levelBelow({ key, node: { item } }: DriveFlatRow): TreeLevel {
    const { tree } = this;
    if (tree.showsFiles(item)) {
      // What else changes in the item does not concern its files.
      const { branch, componentTypes } = item;
      // Branch and component types are part of the key, so a change in either asks for another
      // level. Types "skill" and "page" on branch "main" end the key in ":main:skill,page".
      const kind = `files:${key}:${branch}:${componentTypes}`;
      return this.kept(kind, () => new DirectoryLevel(tree, this, key, item, ""));
    }
    const path = pathBelow(item);
    return this.kept(`items:${key}:${path}`, () => new ItemLevel(tree, this, key, path));
  }

  private contentOf(item: DriveItem): RowContent {
    const { expansion, items } = this.tree;
    const { id: key, type, path } = item;
    const name = displayName(item);
    const fullPath = normalizeFsPath(path);
    const showsFiles = this.tree.showsFiles(item);
    // The state is only worked out for items that show files; others get no state fields at all.
    const state = showsFiles ? narrowed(() => this.tree.stateOf(item), compareStructural) : {};
    return {
      key,
      node: { key, name, fullPath, type, item, ...state },
      flags: driveNodeFlags(item, key, expansion.browsingFiles, items.skillFolders),
      hasChildren: showsFiles
        ? narrowed(() => this.hasFiles(item))
        : items.itemsIn(pathBelow(item), key).length > 0,
      isHidden: isHiddenFsName(name),
      subtitle: type === "mount" ? this.tree.computerLabel(item) : undefined,
    };
  }

  /** While that is not known, there may be some. */
  private hasFiles(item: DriveItem): boolean {
    // What is typed there would end elsewhere when the row went.
    if (this.tree.nameField.isNamingIn(item.id)) return true;
    if (isBlocked(item, this.tree.obstacleTo(item))) return false;
    const entries = this.tree.listings.get(fsNodeKey(item.id, ""))?.entries;
    // No listing yet. Most items then count as having files, but an app only once the user browses
    // its files.
    if (entries === null || entries === undefined) {
      return item.type !== "app" || this.tree.expansion.browsingFiles.has(item.id);
    }
    // The skill file alone does not make a skill expandable: some entry with another ending must
    // be there.
    const isSkill = item.componentTypes?.includes("skill");
    return isSkill
      ? entriesIn(entries).some(({ name }) => !name.endsWith(skillFile))
      : entries !== "";
  }
}

/** The parent path of those that lie in the item. */
function pathBelow({ path }: DriveItem): string {
  // Lookup by parent path is an exact match, so the closing slash matters: an item whose path
  // normalizes to "docs" holds those with parent path "docs/", and not those in "docs/old/".
  return `${normalizeFsPath(path)}/`;
}

export function displayName({ name, path, type }: DriveItem): string {
  // An empty shown name also falls back to the last part of the path, hence `||` and not `??`.
  return shownItemName(type, name) || splitFsPath(path).entryName;
}

export function compareNodes(a: DriveTreeNode, b: DriveTreeNode): number {
  // The lower priority number stands first: 1 against 3 gives -2, and names are not looked at.
  // Only a difference of 0 lets them decide, regardless of case.
  const byType = driveTypePriority(a.type) - driveTypePriority(b.type);
  return byType || compareTexts(a.name.toLowerCase(), b.name.toLowerCase());
}
