import { type FsEntry, type FsEntryType, isWithinCursor } from "../../../../sync/fs-entry.ts";
import * as queries from "../../../../sync/queries/fs-cache.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { writeAll } from "../../../ground/db/sql-writer.ts";
import { joinFsPath, splitFsPath } from "../node-keys.ts";
import type { CacheEviction } from "./cache-eviction.ts";

/** Entries of a directory from its first one on, and where the rest begins. */
export interface FsPage {
  entries: readonly FsEntry[];
  hasMore: boolean;
  cursor: string | null;
}

export interface CachedState extends Omit<FsPage, "entries"> {
  cachedAt: number;
  /** It may have changed; whoever shows it has it loaded again. */
  stale: boolean;
}

export type CachedListing = CachedState & FsPage;

/** What has come and gone in one directory. */
export interface FsDelta {
  containerId: string;
  path: string;
  added: readonly FsEntry[];
  deleted: readonly string[];
}

/**
 * Listings of directories. Paths are relative to their container, and the root is the empty text. What is
 * written here shows by itself: the drive watches these tables.
 */
export class FsListingCache {
  private hasRetiredLegacyRows = false;
  /** On their way: a listing that was asked for before they arrive lacks them. */
  private readonly coming = new Set<FsDelta>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly eviction: CacheEviction,
  ) {}

  /** Null for a directory that is not cached. */
  async readCachedEntries(containerId: string, path: string): Promise<FsEntry[] | null> {
    this.retireLegacyRowsOnce();
    const listing = await this.readCachedListing(containerId, path);
    return listing && [...listing.entries];
  }

  async readCachedListing(containerId: string, path: string): Promise<CachedListing | null> {
    const { db } = this.runtime;
    const [state, rows] = await Promise.all([
      this.readCachedState(containerId, path),
      db.getAll(...queries.selectDirectoryEntries(containerId, path)),
    ]);
    if (!state) return null;
    return {
      ...state,
      entries: rows.map(({ name, is_dir, size, modified_at }) => ({
        name: String(name ?? ""),
        type: is_dir ? "dir" : "file",
        size: numberOf(size),
        modifiedAt: numberOf(modified_at),
      })),
    };
  }

  /** What there is to know without the entries. Asking keeps the directory from being evicted. */
  async readCachedState(containerId: string, path: string): Promise<CachedState | null> {
    const { db } = this.runtime;
    const [meta] = await db.getAll(...queries.selectDirectoryMeta(containerId, path));
    if (!meta) return null;
    db.execute(...queries.touchDirectory(containerId, path, Date.now())).catch(() => {});
    return {
      cachedAt: Number(meta.cached_at),
      hasMore: Boolean(meta.has_more),
      cursor: meta.cursor?.toString() ?? null,
      stale: meta.status !== "ready",
    };
  }

  /** What has one of these names in a directory. Before that keeps anything out, ask `FsStore.findTaken`. */
  async readTypes(
    containerId: string,
    path: string,
    names: readonly string[],
  ): Promise<ReadonlyMap<string, FsEntryType>> {
    const rows = await this.runtime.db.getAll(...queries.selectFsEntries(containerId, path, names));
    return new Map(rows.map(({ name, is_dir }) => [String(name), is_dir ? "dir" : "file"]));
  }

  /** How far the directory is known: its last entry in the order of the pages. Null without any. */
  async readLastEntry(containerId: string, path: string): Promise<FsEntry | null> {
    const statement = queries.selectLastDirectoryEntry(containerId, path);
    const [row] = await this.runtime.db.getAll(...statement);
    return row ? { name: String(row.name), type: row.is_dir ? "dir" : "file" } : null;
  }

  async countEntries(containerId: string, path: string): Promise<number> {
    const [row] = await this.runtime.db.getAll(...queries.countFsEntries(containerId, path));
    return Number(row?.count ?? 0);
  }

  /**
   * Takes the place of what is cached of these directories, by their paths. Most listings only confirm what the
   * service has told, and then nothing is written: other writes and reads would wait for it.
   */
  async replaceCacheEntries(
    containerId: string,
    branch: string,
    listed: ReadonlyMap<string, FsPage>,
  ): Promise<void> {
    this.retireLegacyRowsOnce();
    const time = Date.now();
    const pages = this.withComing(containerId, listed);
    const lost = await this.findCached(containerId, (parentPath, name) => {
      const page = pages.get(parentPath);
      // Directories stand before files, so all of them are listed once the pages have come to a file.
      if (!page || (page.hasMore && !page.cursor?.startsWith("f:"))) return false;
      return !page.entries.some((entry) => entry.name === name && entry.type === "dir");
    });
    const entries = entriesOf(pages);
    const isCached = queries.selectIsCached(containerId, branch, pages, entries);
    if (lost.length === 0 && (await this.runtime.db.getAll(...isCached)).length > 0) return;
    await this.write([
      ...queries.replaceFsEntries(containerId, entries, time),
      ...queries.writeFsDirMeta(containerId, branch, pages, time),
      ...(lost.length > 0 ? queries.deleteDirectories(containerId, lost) : []),
    ]);
    this.eviction.tickFsWrite();
  }

  /** Adds the next page. */
  async appendCacheEntries(
    containerId: string,
    branch: string,
    path: string,
    page: FsPage,
  ): Promise<void> {
    const time = Date.now();
    const pages = new Map([[path, page]]);
    await this.write([
      queries.addFsEntries(containerId, entriesOf(pages), time),
      ...queries.writeFsDirMeta(containerId, branch, pages, time),
    ]);
    this.eviction.tickFsWrite();
  }

  /** Answers whether that has changed what is cached. A directory that never was listed stays unknown. */
  async applyDelta({ containerId, path, added, deleted }: FsDelta): Promise<boolean> {
    const { db } = this.runtime;
    const [meta] = await db.getAll(...queries.selectDirectoryMeta(containerId, path));
    if (!meta) return false;
    const end = meta.has_more ? meta.cursor?.toString() : null;
    // What lies behind the loaded pages comes with its own page.
    const known = end ? added.filter((entry) => isWithinCursor(entry, end)) : added;
    const names = new Set(deleted);
    const lost = await this.findCached(
      containerId,
      (parentPath, name) => parentPath === path && names.has(name),
    );
    const statements = [
      queries.deleteFsEntries(containerId, path, deleted),
      queries.addFsEntries(containerId, new Map([[path, known]]), Date.now()),
      ...(lost.length > 0 ? queries.deleteDirectories(containerId, lost) : []),
    ];
    return db.writeTransaction(async (transaction) => {
      const results = await Promise.all(statements.map((one) => transaction.execute(...one)));
      return results.some(({ rowsAffected }) => rowsAffected > 0);
    });
  }

  /** Shows an entry in its directory before it is there, until the answer is called. */
  async expect(containerId: string, path: string, entry: FsEntry): Promise<() => void> {
    const delta = { containerId, path, added: [entry], deleted: [] };
    this.coming.add(delta);
    await this.applyDelta(delta);
    return () => this.coming.delete(delta);
  }

  /** The directory and all below it are gone. */
  async forgetDirectory(containerId: string, path: string): Promise<void> {
    const below = await this.findCached(containerId, (parentPath, name) => {
      return path === "" || joinFsPath(parentPath, name) === path;
    });
    await this.write(queries.deleteDirectories(containerId, [path, ...below]));
  }

  /** The directory and all below it may have changed. */
  async invalidateDirectory(containerId: string, path: string): Promise<void> {
    await this.write([queries.invalidateDirectories(containerId, path)]);
  }

  invalidateContainer(containerId: string): Promise<void> {
    return this.invalidateDirectory(containerId, "");
  }

  /** Any directory may have changed, of this container or of all: for a while nobody has told of changes. */
  async invalidateAll(containerId: string | null = null): Promise<void> {
    await this.write([queries.invalidateAllDirectories(containerId)]);
  }

  async addEntries(
    containerId: string,
    parentPath: string,
    entries: readonly FsEntry[],
  ): Promise<void> {
    const added = new Map([[parentPath, entries]]);
    await this.write([queries.addFsEntries(containerId, added, Date.now())]);
  }

  async deleteEntries(
    containerId: string,
    parentPath: string,
    names: readonly string[],
  ): Promise<void> {
    await this.write([queries.deleteFsEntries(containerId, parentPath, names)]);
  }

  /** After a rename or a move, by the old paths. What lies in a directory stays known. */
  async moveEntries(containerId: string, moves: ReadonlyMap<string, string>): Promise<void> {
    const known = queries.selectKnownDirectories(containerId, [...moves.keys()]);
    const directories = new Set((await this.runtime.db.getAll(...known)).map(({ path }) => path));
    const statements = [...moves].flatMap(([from, to]) => [
      ...queries.moveFsEntry(containerId, splitFsPath(from), splitFsPath(to)),
      // That goes through all that is cached of the container, and a thousand files may move at once.
      ...(directories.has(from) ? queries.rekeyDirectories(containerId, from, to) : []),
    ]);
    await this.write(statements);
  }

  private withComing(
    containerId: string,
    pages: ReadonlyMap<string, FsPage>,
  ): ReadonlyMap<string, FsPage> {
    const all = new Map(pages);
    for (const { path, added, ...delta } of this.coming) {
      const page = all.get(path);
      if (!page || delta.containerId !== containerId) continue;
      const end = page.hasMore ? page.cursor : null;
      const isMissing = (entry: FsEntry) =>
        (!end || isWithinCursor(entry, end)) &&
        page.entries.every(({ name }) => name !== entry.name);
      all.set(path, { ...page, entries: [...page.entries, ...added.filter(isMissing)] });
    }
    return all;
  }

  /**
   * The cached directories of which `isLost` holds, or for a directory above them. Left in the cache, a
   * search would still find what lay in them.
   */
  private async findCached(
    containerId: string,
    isLost: (parentPath: string, name: string) => boolean,
  ): Promise<string[]> {
    const rows = await this.runtime.db.getAll(...queries.selectCachedPaths(containerId));
    const paths = rows.map((row) => String(row.parent_path)).filter(Boolean);
    return paths.filter((path) => {
      let parentPath = "";
      return path.split("/").some((name) => {
        const above = parentPath;
        parentPath = joinFsPath(above, name);
        return isLost(above, name);
      });
    });
  }

  private write(statements: readonly Statement[]): Promise<void> {
    return writeAll(this.runtime.db, statements);
  }

  private retireLegacyRowsOnce() {
    if (this.hasRetiredLegacyRows || !this.runtime.db.hasEngine) return;
    this.hasRetiredLegacyRows = true;
    this.write(queries.deleteLegacyFsRows).catch(() => {});
  }
}

function entriesOf(pages: ReadonlyMap<string, FsPage>): queries.FsEntriesByPath {
  return new Map([...pages].map(([path, { entries }]) => [path, entries]));
}

function numberOf(value: unknown): number | undefined {
  return value === null || value === undefined ? undefined : Number(value);
}
