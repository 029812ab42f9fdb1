import {
  computed,
  type ObservableSet,
  observable,
  observableRef,
  reaction,
  runInAction,
} from "mobx";
import type { TrashedFile } from "../../../../types/file-changes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import type { FileChanges } from "../changes/file-changes.ts";
import type { DriveItem } from "../drive-items.ts";
import { splitFsPath } from "../node-keys.ts";
import { itemOf } from "../tree/item-index.ts";
import { displayName } from "../tree/item-level.ts";

interface Listing {
  spaceId: string;
  files: readonly TrashedFile[];
}

/**
 * The files and folders that were deleted in containers. Unlike items they are no synced rows, so the service
 * is asked for them while the trash shows.
 */
export class TrashedFiles {
  /** The service did not answer when it was asked last. */
  @observable accessor hasFailed = false;
  @observableRef private accessor listing: Listing | null = null;
  private isLoading = false;
  private isOutdated = false;
  /** What has left the trash, which a listing from before may still have. */
  private readonly goneIds = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly changes: FileChanges,
    /** What is on its way out of the trash. */
    private readonly leavingIds: ObservableSet<string>,
  ) {}

  /** Keeps the list up to date until the returned function is called. */
  follow(): Disposer {
    const { broadcast, server } = this.runtime;
    const disposers = new Disposers();
    const refresh = () => void this.refresh();
    disposers.add(
      // Whatever is deleted or comes back changes a folder.
      broadcast.onFsChanges(refresh),
      broadcast.onConnected(refresh),
      reaction(() => server.reachable, refresh),
    );
    refresh();
    return () => disposers.dispose();
  }

  /** Whether it has ever told what there is in the open space. */
  get isKnown(): boolean {
    return this.listing?.spaceId === this.spaceId;
  }

  @computed get items(): readonly DriveItem[] {
    return this.files.map(({ id, path, type, size, deletedAt }) => {
      const { dirPath, entryName: name } = splitFsPath(path);
      const itemType = type === "dir" ? "folder" : "file";
      return {
        id,
        type: itemType,
        name,
        path,
        parentPath: dirPath && `${dirPath}/`,
        size,
        deletedAt,
      };
    });
  }

  /** Where a file lay, beginning with the name of its container; undefined for other ids. */
  folderOf(id: string): string | undefined {
    const file = this.byId.get(id);
    if (!file) return undefined;
    const container = this.containerNames.get(file.containerId) ?? "";
    return [container, splitFsPath(file.path).dirPath].filter(Boolean).join("/");
  }

  /** Answers the names that those have which are back. */
  async restore(ids: readonly string[]): Promise<string[]> {
    const files = this.withIds(ids);
    const paths = await this.remove(files, async () => {
      const restored = await this.changes.bringBack(this.spaceId, files);
      return new Map([...restored].map(([{ id }, path]) => [id, path]));
    });
    return [...paths.values()].map((path) => splitFsPath(path).entryName);
  }

  /** Answers whether they are gone for good; else all of them stay. */
  async deletePermanently(ids: readonly string[]): Promise<boolean> {
    const files = this.withIds(ids);
    const paths = new Map(files.map(({ id, path }) => [id, path]));
    const drive = new DriveApi(this.runtime.api);
    const gone = await this.remove(files, () =>
      drive.drivePurgeFsEntries(this.spaceId, [...paths.keys()]).then(
        () => paths,
        () => new Map(),
      ),
    );
    return gone.size === files.length;
  }

  /** Their rows go once the service has answered, and say meanwhile that they will. `send` answers which went. */
  private async remove(
    files: readonly TrashedFile[],
    send: () => Promise<ReadonlyMap<string, string>>,
  ): Promise<ReadonlyMap<string, string>> {
    if (files.length === 0) return new Map();
    runInAction(() => {
      for (const { id } of files) this.leavingIds.add(id);
    });
    const gone = await send();
    for (const id of gone.keys()) this.goneIds.add(id);
    runInAction(() => {
      for (const { id } of files) this.leavingIds.delete(id);
      if (this.listing) this.show(this.listing);
    });
    void this.refresh();
    return gone;
  }

  /** One at a time. Whatever changes meanwhile may be missing in the answer, so it is asked for again. */
  private async refresh(): Promise<void> {
    this.isOutdated = true;
    if (this.isLoading) return;
    this.isLoading = true;
    while (this.isOutdated) {
      this.isOutdated = false;
      await this.load();
    }
    this.isLoading = false;
  }

  private async load(): Promise<void> {
    const { spaceId } = this;
    const files = await new DriveApi(this.runtime.api).driveTrashedFiles(spaceId).catch(() => null);
    runInAction(() => {
      this.hasFailed = files === null;
      if (files) this.show({ spaceId, files });
    });
  }

  private show({ spaceId, files }: Listing) {
    this.listing = { spaceId, files: files.filter(({ id }) => !this.goneIds.has(id)) };
  }

  private get spaceId(): string {
    return this.runtime.space.currentSpaceId ?? "";
  }

  private withIds(ids: readonly string[]): TrashedFile[] {
    return ids.flatMap((id) => this.byId.get(id) ?? []);
  }

  private get files(): readonly TrashedFile[] {
    return (this.isKnown && this.listing?.files) || [];
  }

  @computed private get byId(): ReadonlyMap<string, TrashedFile> {
    return new Map(this.files.map((file) => [file.id, file]));
  }

  @computed private get containerNames(): ReadonlyMap<string, string> {
    const items = this.runtime.drive.data.activeRawRows.map((row) => itemOf(row));
    return new Map(items.map((item) => [item.id, displayName(item)]));
  }
}
