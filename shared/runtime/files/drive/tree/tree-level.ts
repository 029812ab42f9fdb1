import { computed, computedStruct } from "mobx";
import type { DriveFlatRow } from "./drive-row.ts";

/** What a row shows wherever it stands. */
export type RowContent = Pick<
  DriveFlatRow,
  "key" | "node" | "flags" | "hasChildren" | "isHidden" | "subtitle"
>;

/** An item of a level, with its row as that stood last. */
export interface Sibling {
  readonly content: RowContent;
  row?: DriveFlatRow;
}

type Place = Pick<DriveFlatRow, "depth" | "parentKey" | "ancestorIsLast">;

const topPlace: Place = { depth: 0, ancestorIsLast: [] };

/**
 * Rows that are siblings, and all that shows below them. A change costs its own level the work, and the
 * levels above it no more than the copying of their lists.
 */
export abstract class TreeLevel {
  private readonly levels = new Map<string, TreeLevel>();

  /** `above` has the row, `parentKey`, below which this level stands; there is none at the top. */
  constructor(
    private readonly above: TreeLevel | null,
    private readonly parentKey: string,
  ) {}

  /** In the order in which they stand. */
  abstract get siblings(): readonly Sibling[];
  protected abstract get openKeys(): ReadonlySet<string>;
  /** Called for each open row; answers through `kept`. */
  protected abstract levelBelow(row: DriveFlatRow): TreeLevel;

  @computed get rows(): readonly DriveFlatRow[] {
    const { openRows, ownRows } = this;
    const parts: (readonly DriveFlatRow[])[] = [];
    const shown = new Set<TreeLevel>();
    let end = 0;
    for (const [index, row] of openRows) {
      const level = this.levelBelow(row);
      shown.add(level);
      parts.push(ownRows.slice(end, index + 1), level.rows);
      end = index + 1;
    }
    for (const [key, level] of this.levels) if (!shown.has(level)) this.levels.delete(key);
    const none: DriveFlatRow[] = [];
    return parts.length > 0 ? none.concat(...parts, ownRows.slice(end)) : ownRows;
  }

  /** A row stays the same object until something in it changes, so that only those are drawn again. */
  @computed private get ownRows(): readonly DriveFlatRow[] {
    const { siblings, openKeys, place } = this;
    const last = siblings.length - 1;
    return siblings.map((sibling, index) => {
      const { content, row } = sibling;
      const isExpanded =
        openKeys.size > 0 && content.flags.isContainer && openKeys.has(content.key);
      const isFirst = index === 0;
      const isLast = index === last;
      const isSame =
        row?.isExpanded === isExpanded &&
        row.isFirst === isFirst &&
        row.isLast === isLast &&
        row.ancestorIsLast === place.ancestorIsLast;
      if (isSame) return row;
      sibling.row = { ...content, ...place, isExpanded, isFirst, isLast };
      return sibling.row;
    });
  }

  /** The rows that others show below, by their index. */
  @computed private get openRows(): ReadonlyMap<number, DriveFlatRow> {
    const open = new Map<number, DriveFlatRow>();
    if (this.openKeys.size === 0) return open;
    for (const [index, row] of this.ownRows.entries()) {
      if (row.isExpanded && row.hasChildren) open.set(index, row);
    }
    return open;
  }

  @computedStruct private get place(): Place {
    const open = [...(this.above?.openRows.values() ?? [])];
    const parent = open.find(({ key }) => key === this.parentKey);
    if (!parent) return topPlace;
    const ancestorIsLast = [...parent.ancestorIsLast, parent.isLast];
    return { depth: parent.depth + 1, parentKey: parent.key, ancestorIsLast };
  }

  /** The same level as long as it shows. */
  protected kept(key: string, make: () => TreeLevel): TreeLevel {
    const level = this.levels.get(key) ?? make();
    this.levels.set(key, level);
    return level;
  }
}
