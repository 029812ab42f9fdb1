/*
 * Builds the rows of one level of the trash: the items filed under one id, with the empty id for
 * the top. An opened row gets a level of its own below, which asks the trash for the items under
 * that row's key.
 */
import { compareStructural, computed } from "mobx";
import { normalizeFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { compareNodes, displayName } from "../tree/item-level.ts";
import { driveNodeFlags } from "../tree/node-flags.ts";
import { type RowContent, type Sibling, TreeLevel } from "../tree/tree-level.ts";
import type { DriveTrash } from "./drive-trash.ts";

const none: ReadonlySet<string> = new Set();

/** The deleted items that went with one other, or by themselves. */
export class TrashLevel extends TreeLevel {
  /**
   * The siblings of the last run by key, for reuse where the content is the same.
   */
  private known: ReadonlyMap<string, Sibling> = new Map();

  constructor(
    private readonly trash: DriveTrash,
    above: TreeLevel | null = null,
    private readonly itemId = "",
  ) {
    super(above, itemId);
  }

  @computed get siblings(): readonly Sibling[] {
    const siblings = this.trash.itemsIn(this.itemId).map((item) => {
      const { id: key, path, type } = item;
      const name = displayName(item);
      const content: RowContent = {
        key,
        node: { key, name, fullPath: normalizeFsPath(path), type, item },
        flags: driveNodeFlags(item, key, none, none),
        hasChildren: this.trash.itemsIn(key).length > 0,
        isHidden: false,
        subtitle: this.trash.files.folderOf(key),
      };
      // An equal row keeps its old object, so whoever compares by reference sees no change.
      const known = this.known.get(key);
      return known && compareStructural(known.content, content) ? known : { content };
    });
    this.known = new Map(siblings.map((sibling) => [sibling.content.key, sibling]));
    // Sorts the array that map made above, not the one that the trash holds.
    return siblings.sort(({ content: a }, { content: b }) => compareNodes(a.node, b.node));
  }

  protected get openKeys(): ReadonlySet<string> {
    return this.trash.expandedIds;
  }

  protected levelBelow({ key }: DriveFlatRow): TreeLevel {
    return this.kept(key, () => new TrashLevel(this.trash, this, key));
  }
}
