import { type FSWatcher, type Stats, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { ComputerFileChange } from "#shared/types/computer-line.ts";

/** What changes within this time is looked at once: a file that is written in many steps has changed once. */
const burstMs = 100;
/** The system has a limit for all programs together. What lies deeper than so many folders is not followed. */
const maxFolders = 8000;
const atOnce = 32;
/** What lies above the root is not followed, so nothing tells when a lost one is there again. */
const lostRootMs = 1000;

/** There one watcher serves a whole tree; elsewhere each folder needs its own. */
const watchesTrees = process.platform === "darwin";

interface WatchedFolder {
  identity: string;
  watcher: FSWatcher | null;
  names: Set<string>;
}

/** Follows a folder with all below it. Links are not followed, nor what has one of the excluded names. */
export class WatchedTree {
  private readonly folders = new Map<string, WatchedFolder>();
  private readonly touched = new Set<string>();
  private timer: NodeJS.Timeout | null = null;
  private rootTimer: NodeJS.Timeout | undefined;
  private isLooking = false;
  private isClosed = false;

  constructor(
    private readonly root: string,
    private readonly excludes: ReadonlySet<string>,
    private readonly onChange: (change: ComputerFileChange) => void,
  ) {}

  /** Answers when all changes from now on will be told. */
  open(): Promise<void> {
    return this.follow([this.root], () => {});
  }

  close() {
    this.isClosed = true;
    if (this.timer) clearTimeout(this.timer);
    clearTimeout(this.rootTimer);
    for (const { watcher } of this.folders.values()) watcher?.close();
    this.folders.clear();
  }

  /** Level by level, so that the nearest folders are followed in any case. */
  private async follow(level: string[], onFound: (folder: string, name: string) => void) {
    const waiting = [...level];
    while (waiting.length > 0 && this.folders.size < maxFolders) {
      const folders = waiting.splice(0, atOnce);
      const found = await Promise.all(folders.map((folder) => this.followOne(folder, onFound)));
      waiting.push(...found.flat());
    }
  }

  /** Answers the folders in it. */
  private async followOne(
    folder: string,
    onFound: (folder: string, name: string) => void,
  ): Promise<string[]> {
    const stats = await lstat(folder).catch(() => null);
    const isFull = this.folders.size >= maxFolders;
    if (!stats || isFull || this.isClosed || this.folders.has(folder)) return [];
    // First the watcher, so that nothing comes between.
    const watcher = watchesTrees && folder !== this.root ? null : this.watch(folder);
    const names = new Set<string>();
    this.folders.set(folder, { identity: identityOf(stats), watcher, names });
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.flatMap((entry) => {
      const { name } = entry;
      if (this.excludes.has(name) || names.has(name)) return [];
      names.add(name);
      onFound(folder, name);
      return entry.isDirectory() ? [join(folder, name)] : [];
    });
  }

  private watch(folder: string): FSWatcher | null {
    const options = { persistent: false, recursive: watchesTrees };
    try {
      const watcher = watch(folder, options, (_, name) => {
        if (name) this.touch(join(folder, name));
        // A watcher tells of its own folder as if that lay in itself.
        if (folder === this.root && name === basename(folder)) this.touch(folder);
      });
      return watcher.on("error", () => watcher.close());
    } catch (error) {
      // It has gone or is closed to us, or the system's limit is reached.
      console.error(`${folder} can't be watched: ${(error as Error).message}`);
      return null;
    }
  }

  private touch(path: string) {
    const isFollowed = this.folders.has(dirname(path)) && !this.excludes.has(basename(path));
    if (!isFollowed && path !== this.root) return;
    this.touched.add(path);
    if (!this.isLooking) this.timer ??= setTimeout(() => this.look(), burstMs);
  }

  private async look() {
    this.isLooking = true;
    const touched = [...this.touched];
    this.touched.clear();
    for (const path of touched) {
      await (path === this.root ? this.compareRoot() : this.compare(path));
    }
    this.isLooking = false;
    this.timer = null;
    if (this.touched.size > 0 && !this.isClosed) {
      this.timer = setTimeout(() => this.look(), burstMs);
    }
  }

  private async compare(path: string) {
    const stats = await lstat(path).catch(() => null);
    const parent = dirname(path);
    const name = basename(path);
    const names = this.folders.get(parent)?.names;
    if (!names || this.isClosed) return;
    const tell = (type: ComputerFileChange["type"]) => {
      this.onChange({ type, path, parentDirPath: parent });
    };
    // Another folder may have taken the place of the one that was followed.
    const followed = this.folders.get(path);
    if (followed && followed.identity !== identityOf(stats)) this.leave(path);
    if (!stats) {
      if (names.delete(name)) tell("delete");
      return;
    }
    tell(names.has(name) ? "modify" : "create");
    names.add(name);
    if (!stats.isDirectory()) return;
    await this.follow([path], this.tellNew);
  }

  private async compareRoot() {
    const { root } = this;
    const stats = await lstat(root).catch(() => null);
    const followed = this.folders.get(root);
    if (this.isClosed || (stats && followed?.identity === identityOf(stats))) return;
    for (const name of followed?.names ?? []) {
      this.onChange({ type: "delete", path: join(root, name), parentDirPath: root });
    }
    this.leave(root);
    if (stats) return this.follow([root], this.tellNew);
    this.rootTimer = setTimeout(() => this.touch(root), lostRootMs);
  }

  private readonly tellNew = (folder: string, name: string) => {
    this.onChange({ type: "create", path: join(folder, name), parentDirPath: folder });
  };

  private leave(path: string) {
    for (const [folder, { watcher }] of this.folders) {
      if (folder !== path && !folder.startsWith(`${path}/`)) continue;
      watcher?.close();
      this.folders.delete(folder);
    }
  }
}

/** A new folder often gets the inode of the one that has just gone. */
function identityOf(stats: Stats | null): string {
  return stats ? `${stats.ino} ${stats.birthtimeMs}` : "";
}
