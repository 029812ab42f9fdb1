import { fsCursorOf } from "../../../../sync/fs-entry.ts";
import {
  deleteAssetRenderCacheEntries,
  selectSurplusAssets,
} from "../../../../sync/queries/asset-cache.ts";
import {
  deleteContainerTexts,
  deleteDirectory,
  deleteGitResults,
  deleteOldestGitResults,
  deleteOldestTexts,
  selectEntryAt,
  selectFileCacheSize,
  selectFsCacheSize,
  selectGitCacheSize,
  selectOldestDirectory,
  trimDirectory,
} from "../../../../sync/queries/drive-cache.ts";
import {
  deleteContainerFsDirMeta,
  deleteContainerFsEntries,
} from "../../../../sync/queries/fs-cache.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { writeAll } from "../../../ground/db/sql-writer.ts";

/** Of each cache, in characters. */
const defaultBudget = 100 * 1024 * 1024;
const keptAssets = 512;
/** Ends an eviction that gains nothing. */
const maxFsPasses = 10_000;

/** A cache is measured only once in so many writes: that reads all of it. */
const writesBetween = { fs: 200, file: 50, git: 50, asset: 50 };

/** Takes from the caches what was not looked at for longest, once they are larger than they may be. */
export class CacheEviction {
  private readonly writes = { fs: 0, file: 0, git: 0, asset: 0 };

  constructor(
    private readonly runtime: AppRuntime,
    private readonly budget = defaultBudget,
  ) {}

  tickFsWrite() {
    this.tick("fs", () => this.evictFsEntries());
  }

  tickFileCacheWrite() {
    this.tick("file", () => this.evictFileCache());
  }

  tickGitCacheWrite() {
    this.tick("git", () => this.evictGitCache());
  }

  tickAssetCacheWrite(onEvicted: (ids: string[]) => void) {
    this.tick("asset", async () => {
      const ids = await this.evictAssetCache();
      if (ids.length > 0) onEvicted(ids);
    });
  }

  /** Never fails: what is left goes the next time. */
  async evictAll(): Promise<void> {
    await Promise.allSettled([
      this.evictFsEntries(),
      this.evictFileCache(),
      this.evictGitCache(),
      this.evictAssetCache().then((ids) => this.runtime.assetCache.forget(ids)),
    ]);
  }

  /** All that is kept of one container. */
  async evictContainer(containerId: string): Promise<void> {
    const statements = [
      deleteContainerFsEntries(containerId),
      deleteContainerFsDirMeta(containerId),
      deleteContainerTexts(containerId),
      deleteGitResults(containerId),
    ];
    await Promise.allSettled(statements.map((statement) => this.runtime.db.execute(...statement)));
  }

  /** Halves the oldest directory until it is gone, then the next one. Answers the number of rows removed. */
  async evictFsEntries(): Promise<number> {
    let removed = 0;
    for (let pass = 0; pass < maxFsPasses; pass++) {
      if (!(await this.isOver(selectFsCacheSize))) break;
      const [oldest] = await this.runtime.db.getAll(...selectOldestDirectory);
      if (!oldest) break;
      const place = [String(oldest.container_drive_item_id), String(oldest.parent_path)] as const;
      removed += await this.halveDirectory(place, Number(oldest.entries));
    }
    return removed;
  }

  async evictFileCache(): Promise<number> {
    return this.evictOldest(selectFileCacheSize, deleteOldestTexts);
  }

  async evictGitCache(): Promise<number> {
    return this.evictOldest(selectGitCacheSize, deleteOldestGitResults);
  }

  /** Answers the ids of what has gone. */
  async evictAssetCache(): Promise<string[]> {
    const { db } = this.runtime;
    const ids = (await db.getAll(...selectSurplusAssets(keptAssets))).map(({ id }) => String(id));
    if (ids.length > 0) await db.execute(...deleteAssetRenderCacheEntries(ids));
    return ids;
  }

  private tick(cache: keyof CacheEviction["writes"], evict: () => Promise<unknown>) {
    this.writes[cache] += 1;
    if (this.writes[cache] < writesBetween[cache]) return;
    this.writes[cache] = 0;
    evict().catch(() => {});
  }

  private async halveDirectory(
    place: readonly [containerId: string, path: string],
    entries: number,
  ): Promise<number> {
    const { db } = this.runtime;
    const half = Math.floor(entries / 2);
    const [last] = half > 0 ? await db.getAll(...selectEntryAt(...place, half - 1)) : [];
    // Without a name it is no place from which the next page could begin.
    if (!last?.name) {
      await writeAll(db, deleteDirectory(...place));
      return entries;
    }
    const cursor = fsCursorOf({ name: String(last.name), type: last.is_dir ? "dir" : "file" });
    await writeAll(db, trimDirectory(...place, half, cursor));
    return entries - half;
  }

  private async evictOldest(size: Statement, deleteHalf: Statement): Promise<number> {
    if (!(await this.isOver(size))) return 0;
    return (await this.runtime.db.execute(...deleteHalf)).rowsAffected;
  }

  private async isOver(size: Statement): Promise<boolean> {
    const [row] = await this.runtime.db.getAll(...size);
    return Number(row?.size ?? 0) > this.budget;
  }
}
