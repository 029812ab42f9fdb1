import { observableRef, runInAction, when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { ConnectRepoStore } from "../git/connecting/connect-repo-store.ts";
import type { GitStore } from "../git/git-store.ts";
import { followMovedFile } from "../places/follow-moved-file.ts";
import { DriveCache } from "./cache/drive-cache.ts";
import { DriveData } from "./drive-data.ts";
import { splitFsPath } from "./node-keys.ts";
import type { FolderReference } from "./selection/drive-reveal.ts";
import type { DriveFlatRow } from "./tree/drive-row.ts";
import type { DriveTree } from "./tree/drive-tree.ts";

/** The files of a space. What only their tree needs comes when that is opened. */
export class DriveStore implements RuntimeModule {
  readonly cache: DriveCache;
  readonly data: DriveData;
  /** Null until it is opened. */
  @observableRef accessor tree: DriveTree | null = null;
  /** The repositories. Null until someone works with one. */
  @observableRef accessor git: GitStore | null = null;
  /** The form that connects one. Null until it is opened. */
  @observableRef accessor connectRepo: ConnectRepoStore | null = null;

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.cache = new DriveCache(runtime);
    this.data = new DriveData(runtime);
  }

  init() {
    this.disposers.add(
      this.runtime.broadcast.onFsMoved((move) => {
        followMovedFile(this.runtime, move);
        const { from, to } = move;
        if (from.containerId !== to.containerId) return;
        void this.tree?.changes.showTold(from.containerId, from.path, to.path);
      }),
    );
  }

  close() {
    this.disposers.dispose();
    this.tree?.close();
    this.tree = null;
    this.git?.close();
    this.git = null;
    this.connectRepo?.close();
    this.data.close();
  }

  /** From here on the folders of the tree are loaded. Fails with a `MissingCodeError` when its code can't come. */
  async openTree(): Promise<void> {
    const { DriveTree } = await fetchCode(() => import("./tree/drive-tree.ts"));
    if (this.tree) return;
    runInAction(() => {
      this.tree = new DriveTree(this.runtime);
    });
    // The remotes of repositories are asked now and then, from the first repository on.
    const hasRepository = () => this.data.repositoryRows.length > 0;
    this.disposers.add(when(hasRepository, () => void this.openGit().catch(() => {})));
  }

  /** Fails with a `MissingCodeError` when its code can't come. */
  async openGit(): Promise<GitStore> {
    const { GitStore } = await fetchCode(() => import("../git/git-store.ts"));
    return runInAction(() => {
      this.git ??= new GitStore(this.runtime);
      return this.git;
    });
  }

  /** The rows that show, in the tree, above it and beside it. */
  get flatItems(): readonly DriveFlatRow[] {
    const { tree } = this;
    return tree ? [...tree.allRows, ...[...tree.folders].flatMap(({ rows }) => rows)] : [];
  }

  /** The ids of the apps whose files the tree shows. */
  get browsingFiles(): readonly string[] {
    return [...(this.tree?.expansion.browsingFiles ?? [])];
  }

  toggleFolder({ driveItemId }: { driveItemId: string }) {
    this.tree?.toggleExpanded(driveItemId);
  }

  /** Shows a folder in the sidebar. Answers false for what is no folder of the open space. */
  async openFolderReference(folder: FolderReference): Promise<boolean> {
    const { frame, panes, space } = this.runtime;
    const { containerId, path, spaceId } = folder;
    if (spaceId !== space.currentSpaceId) return false;
    const { dirPath, entryName } = splitFsPath(path);
    const known = await this.cache.fs.readTypes(containerId, dirPath, [entryName]);
    if (known.get(entryName) === "file") return false;
    await this.openTree();
    frame.showSidebar();
    panes.sidebarPins.tabs.select("drive");
    this.tree?.reveal.showFolder(folder);
    return true;
  }
}
