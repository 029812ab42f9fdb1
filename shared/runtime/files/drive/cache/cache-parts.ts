/*
 * Creates one eviction and hands the same instance to the listing, text and git caches, so it has
 * to be constructed before them; the write counts that trigger an eviction live in that instance.
 */
import type { AppRuntime } from "../../../app-runtime.ts";
import { CacheEviction } from "./cache-eviction.ts";
import { FileContentCache } from "./file-content-cache.ts";
import { FsListingCache } from "./fs-listing-cache.ts";
import { GitResultCache } from "./git-result-cache.ts";

export class CacheParts {
  readonly eviction: CacheEviction;
  readonly fs: FsListingCache;
  readonly file: FileContentCache;
  readonly git: GitResultCache;

  constructor(runtime: AppRuntime) {
    this.eviction = new CacheEviction(runtime);
    this.fs = new FsListingCache(runtime, this.eviction);
    this.file = new FileContentCache(runtime, this.eviction);
    this.git = new GitResultCache(runtime, this.eviction);
  }
}
