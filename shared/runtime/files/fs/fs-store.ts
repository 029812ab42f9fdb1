import type { FsEntry, FsEntryType } from "../../../sync/fs-entry.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { FsService } from "./fs-service.ts";

/** Long enough for all files that are dropped together on a folder with the same ones. */
const confirmedMs = 5_000;

/**
 * Lists directories of containers into the drive's cache, and keeps those of open containers right. Its code
 * comes with the first call. All calls fail when the directory can't be reached.
 */
export class FsStore implements RuntimeModule {
  private service: Promise<FsService> | null = null;
  /** The directory whose names were looked up last. */
  private confirmed = { containerId: "", path: "", at: 0 };

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  close() {
    this.service?.then((service) => service.close()).catch(() => {});
    this.service = null;
  }

  /** Loads the root, and the levels below it in the background. */
  async openContainer(containerId: string): Promise<void> {
    await (await this.load()).openContainer(containerId);
  }

  async closeContainer(containerId: string): Promise<void> {
    (await this.service)?.closeContainer(containerId);
  }

  async loadDirectory(containerId: string, path: string): Promise<void> {
    await (await this.load()).loadDirectory(containerId, path);
  }

  async loadNextPage(containerId: string, path: string): Promise<void> {
    await (await this.load()).loadNextPage(containerId, path);
  }

  /** What a directory has now; without a connection, what it had when it was seen last. Null when nobody knows. */
  async readEntries(containerId: string, path: string): Promise<FsEntry[] | null> {
    await this.loadDirectory(containerId, path).catch(() => {});
    return this.runtime.drive.cache.fs.readCachedEntries(containerId, path);
  }

  /**
   * Which of these names are taken in a directory, and by what. Others may have emptied it while this device slept, so
   * what is known of it keeps nothing out before it is read anew.
   */
  async findTaken(
    containerId: string,
    path: string,
    names: readonly string[],
  ): Promise<ReadonlyMap<string, FsEntryType>> {
    const { fs } = this.runtime.drive.cache;
    const known = await fs.readTypes(containerId, path, names);
    const { confirmed } = this;
    const isConfirmed =
      confirmed.containerId === containerId &&
      confirmed.path === path &&
      Date.now() - confirmed.at < confirmedMs;
    if (known.size === 0 || isConfirmed) return known;
    await this.loadDirectory(containerId, path).catch(() => {});
    this.confirmed = { containerId, path, at: Date.now() };
    return fs.readTypes(containerId, path, names);
  }

  private load(): Promise<FsService> {
    this.service ??= fetchCode(() => import("./fs-service.ts"))
      .then(({ FsService }) => new FsService(this.runtime))
      .catch((error) => {
        this.service = null;
        throw error;
      });
    return this.service;
  }
}
