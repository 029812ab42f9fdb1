import {
  deleteCachedTexts,
  selectCachedText,
  touchCachedText,
  writeCachedText,
} from "../../../../sync/queries/drive-cache.ts";
import type { FileLocation } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fileLocationKey } from "../../places/file-location.ts";
import type { CacheEviction } from "./cache-eviction.ts";

/** Texts of files that were opened. */
export class FileContentCache {
  /** The ids of texts that are to go with the next deletion. */
  private outdated = new Set<string>();
  private deleting: Promise<void> = Promise.resolve();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly eviction: CacheEviction,
  ) {}

  async cacheTextContent(location: FileLocation, text: string): Promise<void> {
    const id = fileLocationKey(location);
    await this.runtime.db.execute(...writeCachedText(id, location, text, Date.now()));
    this.eviction.tickFileCacheWrite();
  }

  async getCachedContent(location: FileLocation): Promise<string | null> {
    const { db } = this.runtime;
    const [row] = await db.getAll(...selectCachedText(location));
    if (!row) return null;
    db.execute(...touchCachedText(String(row.id), Date.now())).catch(() => {});
    return String(row.content_text ?? "");
  }

  /** Hundreds come at once when a program writes many files. What comes during one deletion shares the next. */
  invalidate(location: FileLocation): Promise<void> {
    if (this.outdated.size === 0) {
      this.deleting = this.deleting.catch(() => {}).then(() => this.deleteOutdated());
    }
    this.outdated.add(fileLocationKey(location));
    return this.deleting;
  }

  private async deleteOutdated(): Promise<void> {
    const ids = [...this.outdated];
    this.outdated = new Set();
    await this.runtime.db.execute(...deleteCachedTexts(ids));
  }
}
