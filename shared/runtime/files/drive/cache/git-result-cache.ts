import { parseJson } from "../../../../json.ts";
import {
  deleteAllGitResults,
  deleteGitResults,
  deleteGitResultsOfKinds,
  selectGitResult,
  selectLastGitResult,
  touchGitResult,
  writeGitResult,
} from "../../../../sync/queries/drive-cache.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { CacheEviction } from "./cache-eviction.ts";

export type GitCacheKind = "files" | "branches" | "history" | "diff";

/** Results of git, each of the state of its repository: with the next commit or edit it no longer holds. */
export class GitResultCache {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly eviction: CacheEviction,
  ) {}

  async read<Value>(
    itemId: string,
    kind: GitCacheKind,
    cacheKey: string,
    repoState: string,
  ): Promise<Value | null> {
    const { db } = this.runtime;
    const id = rowId(itemId, kind, cacheKey);
    const [row] = await db.getAll(...selectGitResult(id, repoState));
    if (!row) return null;
    db.execute(...touchGitResult(id, Date.now())).catch(() => {});
    return (parseJson(row.payload) as Value | undefined) ?? null;
  }

  /** What was read last. It may be outdated, so it only fills the wait for a new reading. */
  async readLast<Value>(
    itemId: string,
    kind: GitCacheKind,
    cacheKey: string,
  ): Promise<Value | null> {
    const id = rowId(itemId, kind, cacheKey);
    const [row] = await this.runtime.db.getAll(...selectLastGitResult(id));
    return (parseJson(row?.payload) as Value | undefined) ?? null;
  }

  async write(
    itemId: string,
    kind: GitCacheKind,
    cacheKey: string,
    repoState: string,
    value: unknown,
  ): Promise<void> {
    const id = rowId(itemId, kind, cacheKey);
    const payload = JSON.stringify(value);
    await this.runtime.db.execute(
      ...writeGitResult(id, itemId, kind, cacheKey, repoState, payload, Date.now()),
    );
    this.eviction.tickGitCacheWrite();
  }

  async invalidateItem(itemId: string): Promise<void> {
    await this.runtime.db.execute(...deleteGitResults(itemId));
  }

  async invalidateKinds(itemId: string, kinds: readonly GitCacheKind[]): Promise<void> {
    await this.runtime.db.execute(...deleteGitResultsOfKinds(itemId, kinds));
  }

  async evictAll(): Promise<void> {
    await this.runtime.db.execute(...deleteAllGitResults);
  }
}

/** As JSON, since any sign that could part them may stand in a key, and SQLite ends a text at a NUL. */
function rowId(...parts: string[]): string {
  return JSON.stringify(parts);
}
