import type { ImportedBookmark, ImportedBookmarks } from "../types/browser-import.ts";
import { webAddress } from "../url/web-address.ts";
import type { SqlRow } from "./engine.ts";

/** Positions are so far apart. */
const positionStep = 1024;

export interface MergedBookmarks {
  /** New rows, a folder before what it holds. They lack their user and space. */
  added: SqlRow[];
  /** Rows that make room for these. */
  moved: { id: string; position: number }[];
  /** Pages that are new, and pages that were there already. */
  imported: number;
  skipped: number;
}

/**
 * Finds what is new among bookmarks from elsewhere, and gives it the place that it has there. A page that the user has
 * moved since it came is not new. Of what lies outside the web nothing is taken.
 */
export function mergeBookmarks(
  rows: readonly SqlRow[],
  imported: ImportedBookmarks,
  now: number,
  /** The name of a folder that has none. */
  untitled = "Untitled",
): MergedBookmarks {
  return new BookmarkMerge(rows, now, untitled).merge(imported);
}

class BookmarkMerge {
  private readonly merged: MergedBookmarks = { added: [], moved: [], imported: 0, skipped: 0 };
  private readonly children: Map<unknown, SqlRow[]>;
  /** What each bookmark that is not new stands for. */
  private readonly known = new Map<ImportedBookmark, SqlRow>();

  constructor(
    private readonly rows: readonly SqlRow[],
    private readonly now: number,
    private readonly untitled: string,
  ) {
    const ordered = rows.toSorted((a, b) => Number(a.position) - Number(b.position));
    this.children = groupBy(ordered, ({ parent_id }) => parent_id);
  }

  merge(imported: ImportedBookmarks): MergedBookmarks {
    const roots = Object.entries(imported).flatMap(([kind, bookmarks]) => {
      const root = this.rows.find(({ root_kind }) => root_kind === kind);
      return root ? [{ id: root.id, bookmarks: this.onTheWeb(bookmarks) }] : [];
    });
    for (const { id, bookmarks } of roots) this.findInPlace(id, bookmarks);
    this.findElsewhere(roots.flatMap(({ bookmarks }) => bookmarks));
    for (const { id, bookmarks } of roots) this.fill(id, bookmarks);
    return this.merged;
  }

  private onTheWeb(bookmarks: readonly ImportedBookmark[]): ImportedBookmark[] {
    return bookmarks.flatMap((bookmark) => {
      const { children } = bookmark;
      const title = bookmark.title || this.untitled;
      if (children) return { ...bookmark, title, children: this.onTheWeb(children) };
      const url = webAddress(bookmark.url);
      return url ? { ...bookmark, url } : [];
    });
  }

  private findInPlace(folderId: unknown, bookmarks: readonly ImportedBookmark[]) {
    const there = groupBy(this.children.get(folderId) ?? [], ({ kind, title, url }) =>
      kind === "folder" ? `folder ${title}` : addressOf(url),
    );
    for (const bookmark of bookmarks) {
      const { children, title, url } = bookmark;
      const row = there.get(children ? `folder ${title}` : url)?.shift();
      if (!row) continue;
      this.known.set(bookmark, row);
      if (children) this.findInPlace(row.id, children);
    }
  }

  private findElsewhere(bookmarks: readonly ImportedBookmark[]) {
    const found = new Set(this.known.values());
    const left = groupBy(
      this.rows.filter((row) => !found.has(row)),
      ({ url }) => addressOf(url),
    );
    for (const page of bookmarks.flatMap(pagesIn)) {
      const row = this.known.has(page) ? undefined : left.get(page.url)?.shift();
      if (row) this.known.set(page, row);
    }
  }

  private fill(folderId: unknown, bookmarks: readonly ImportedBookmark[]) {
    const there = this.children.get(folderId) ?? [];
    const knownHere = new Set(there);
    const firstKnown = bookmarks
      .map((bookmark) => this.known.get(bookmark))
      .find((row) => row && knownHere.has(row));
    /** New rows by the one that they follow. */
    const followers = new Map<SqlRow | undefined, SqlRow[]>();
    let last = firstKnown ? there[there.indexOf(firstKnown) - 1] : there.at(-1);
    for (const bookmark of bookmarks) {
      const { children } = bookmark;
      const known = this.known.get(bookmark);
      if (!children) this.merged[known ? "skipped" : "imported"]++;
      if (known && knownHere.has(known)) last = known;
      const row = known ?? (this.bringsNews(bookmark) ? this.add(folderId, bookmark) : null);
      if (row && !known) appendTo(followers, last, row);
      if (children) this.fill(row?.id, children);
    }
    if (followers.size === 0) return;
    const after = (row?: SqlRow) => followers.get(row) ?? [];
    this.place([...after(), ...there.flatMap((row) => [row, ...after(row)])]);
  }

  /** Also an empty folder does. */
  private bringsNews(bookmark: ImportedBookmark): boolean {
    const { children } = bookmark;
    const isKnown = this.known.has(bookmark);
    if (!children?.length) return !isKnown;
    return children.some((child) => this.bringsNews(child));
  }

  private add(parentId: unknown, bookmark: ImportedBookmark): SqlRow {
    const { addedAt, children, faviconUrl, title, url } = bookmark;
    const row: SqlRow = {
      id: crypto.randomUUID(),
      parent_id: String(parentId),
      kind: children ? "folder" : "item",
      title: title || url || "",
      url: url ?? null,
      favicon_url: faviconUrl ?? null,
      date_added: addedAt ?? this.now,
      created_at: this.now,
      updated_at: this.now,
    };
    this.merged.added.push(row);
    return row;
  }

  /** New rows stand between those that stay where they are. Where there is no room, all get new positions. */
  private place(order: readonly SqlRow[]) {
    const positions = positionsBetween(order.map(({ position }) => position as number | undefined));
    for (const [index, row] of order.entries()) {
      const position = positions?.[index] ?? (index + 1) * positionStep;
      if (row.position === undefined) row.position = position;
      else if (row.position !== position) this.merged.moved.push({ id: String(row.id), position });
    }
  }
}

/** Null where there is no room for those that lack one. */
function positionsBetween(given: readonly (number | undefined)[]): number[] | null {
  const positions: number[] = [];
  while (positions.length < given.length) {
    const start = positions.length;
    const before = positions.at(-1) ?? 0;
    let next = start;
    while (next < given.length && given[next] === undefined) next++;
    const missing = next - start;
    const after = given[next] ?? before + (missing + 1) * positionStep;
    const step = (after - before) / (missing + 1);
    if (missing > 0 && step < 1) return null;
    for (let index = 1; index <= missing; index++) {
      positions.push(Math.floor(before + index * step));
    }
    if (next < given.length) positions.push(after);
  }
  return positions;
}

/** What a user has typed may lack the last slash. */
function addressOf(url: SqlRow[string] | undefined): unknown {
  return webAddress(String(url)) ?? url;
}

function pagesIn(bookmark: ImportedBookmark): ImportedBookmark[] {
  return bookmark.children?.flatMap(pagesIn) ?? [bookmark];
}

function groupBy<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => unknown,
): Map<unknown, Item[]> {
  const groups = new Map<unknown, Item[]>();
  for (const item of items) appendTo(groups, keyOf(item), item);
  return groups;
}

function appendTo<Key, Item>(groups: Map<Key, Item[]>, key: Key, item: Item) {
  const group = groups.get(key);
  if (group) group.push(item);
  else groups.set(key, [item]);
}
