import { computed, observableRef, runInAction } from "mobx";
import type { SqlRow } from "../../sync/engine.ts";
import { selectDriveItems } from "../../sync/queries/drive.ts";
import { selectSkills } from "../../sync/queries/skills.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { DriveCache } from "../drive/cache/drive-cache.ts";
import type { DriveTree } from "../drive/tree/drive-tree.ts";
import { fetchCode } from "../page/fetch-code.ts";
import { EmptyModule } from "../runtime-module.ts";
import { namesById, SpaceRows } from "../sync/space-rows.ts";

class DriveData {
  private readonly items: SpaceRows;
  private readonly skills: SpaceRows;

  constructor(runtime: AppRuntime) {
    this.items = new SpaceRows(runtime, selectDriveItems);
    this.skills = new SpaceRows(runtime, selectSkills);
  }

  close() {
    this.items.close();
    this.skills.close();
  }

  whenRead(): Promise<void> {
    return this.items.whenRead();
  }

  @computed get activeRawRows(): readonly SqlRow[] {
    return this.items.rows.filter((row) => !row.deleted_at);
  }

  @computed get driveItemNameMap(): ReadonlyMap<string, string> {
    return namesById(this.activeRawRows);
  }

  /** The icons of apps, by the id of their item. */
  @computed get driveItemIconMap(): ReadonlyMap<string, string> {
    return namesById(this.activeRawRows, "app_icon_url");
  }

  get skillNameMap(): ReadonlyMap<string, string> {
    return this.skills.names;
  }
}

interface DriveFlatRow {
  key: string;
  node: {
    name: string;
    type: string;
    item: { id?: string; path?: string; parentPath?: string; type?: string };
  };
  flags: { isFsEntry: boolean };
}

export class DrivePlaceholder extends EmptyModule {
  /** The rows of the tree that are in sight. */
  readonly flatItems: DriveFlatRow[] = [];
  /** The ids of the items that the tree has open. */
  readonly browsingFiles: readonly string[] = [];
  readonly cache: DriveCache;
  readonly data: DriveData;
  /** Null until it is opened: most starts never show it. */
  @observableRef accessor tree: DriveTree | null = null;

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.cache = new DriveCache(runtime);
    this.data = new DriveData(runtime);
  }

  override close() {
    this.tree?.close();
    this.tree = null;
    this.data.close();
  }

  /** Fails with a `MissingCodeError` when the tree's code can't come. */
  async openTree(): Promise<void> {
    const { DriveTree } = await fetchCode(() => import("../drive/tree/drive-tree.ts"));
    runInAction(() => {
      this.tree ??= new DriveTree(this.runtime);
    });
  }

  toggleFolder(_folder: { spaceId: string; driveItemId: string; path: string }) {}

  /** Answers whether the tree has revealed the folder; there is no tree yet. */
  async openFolderReference(_folder: { spaceId: string; containerId: string; path: string }) {
    return false;
  }
}
