import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { FsService } from "./fs-service.ts";

/**
 * Lists directories of containers into the drive's cache, and keeps those of open containers right. Its code
 * comes with the first call. All calls fail when the directory can't be reached.
 */
export class FsStore implements RuntimeModule {
  private service: Promise<FsService> | null = null;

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
