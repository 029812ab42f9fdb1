import { type FSWatcher, watch } from "node:fs";
import { join } from "node:path";
import type { FsEntry } from "#shared/sync/fs-entry.ts";
import type { TimerClock } from "../contract.ts";
import { type NamedEntry, readEntries, withDetails } from "./directory-listing.ts";
import { statsAt } from "./disk-paths.ts";

/** What changes within this time is told at once; after a rest, a client hears of it within half a second. */
const burstMs = 300;
/** Where files never stop to come, each look would cost every client a write and a listing. */
const spacingMs = 1000;

/** What a space has not been told of yet. */
export interface DirectoryNews {
  /** Another directory lies here now, or none. */
  isReplaced: boolean;
  added: FsEntry[];
  deleted: NamedEntry[];
  /** The names of files with another content, of new and deleted ones too. */
  changed: string[];
}

interface Listener {
  isThere(): boolean;
  tell(news: DirectoryNews): void;
}

/**
 * Follows one directory and compares it with what was told last. The system's own events are only a reason
 * to look: it may miss some and repeat others.
 */
export class WatchedDirectory {
  /** What has been told; null until the first listing has been read. */
  private entries: NamedEntry[] | null = null;
  /** Where a later listing differed from that. Who has got it must hear how it ended. */
  private readonly disputed = new Map<string, NamedEntry>();
  private readonly touched = new Set<string>();
  private readonly toldStates = new Map<string, string>();
  private watcher: FSWatcher | null = null;
  private inode: number | null = null;
  /** A look waits for its time, for the end of another one, or for somebody who listens. */
  private isDue = false;
  private isLooking = false;
  private lastLookAt = Number.NEGATIVE_INFINITY;
  private isClosed = false;
  private cancelTimer: (() => void) | null = null;

  constructor(
    /** Links lead no further than to what lies in here. */
    private readonly root: string,
    private readonly folder: string,
    private readonly clock: TimerClock,
    private readonly listener: Listener,
  ) {
    this.followInode();
  }

  get wasRead(): boolean {
    return this.entries !== null;
  }

  close(): void {
    this.isClosed = true;
    this.watcher?.close();
    this.cancelTimer?.();
  }

  async read(): Promise<NamedEntry[]> {
    const entries = await readEntries(this.root, this.folder);
    this.entries ??= entries;
    const disputed = [...without(entries, this.entries), ...without(this.entries, entries)];
    for (const entry of disputed) this.disputed.set(entry.name, entry);
    if (disputed.length > 0) this.lookSoon();
    return entries;
  }

  /**
   * The service has changed an entry here. Whoever has asked for that shows it already, and must hear of it when another
   * program has undone it before the next look.
   */
  noteChange(name: string): void {
    if (!this.entries) return;
    const told = this.entries.find((entry) => entry.name === name);
    const stats = statsAt(join(this.folder, name));
    if (Boolean(told) === Boolean(stats)) return;
    this.disputed.set(name, told ?? { name, type: stats?.isDirectory() ? "dir" : "file" });
  }

  /** The space knows the content of a file as it is now. */
  noteTold(name: string): void {
    this.toldStates.set(name, this.stateOf(name));
  }

  lookSoon(delayMs = this.untilNextLookMs()): void {
    this.isDue = true;
    if (this.isClosed || this.isLooking || !this.listener.isThere()) return;
    if (this.cancelTimer && delayMs > 0) return;
    this.cancelTimer?.();
    this.cancelTimer = this.clock.after(delayMs, () => {
      this.cancelTimer = null;
      void this.look();
    });
  }

  /** For whoever begins to listen. */
  lookIfDue(): void {
    if (this.isDue) this.lookSoon();
  }

  private untilNextLookMs(): number {
    const restMs = this.lastLookAt + spacingMs - this.clock.now();
    // The clock may have been set back.
    return Math.min(Math.max(burstMs, restMs), spacingMs);
  }

  private async look() {
    if (!this.entries || !this.listener.isThere()) return this.lookSoon();
    this.isDue = false;
    this.isLooking = true;
    this.lastLookAt = this.clock.now();
    const touched = new Set(this.touched);
    this.touched.clear();
    const disputed = new Map(this.disputed);
    this.disputed.clear();
    const agreed = this.entries.filter(({ name }) => !disputed.has(name));
    const isReplaced = this.followInode();
    const found = await readEntries(this.root, this.folder).catch(() => []);
    const added = without(found, agreed);
    const deleted = without([...agreed, ...disputed.values()], found);
    const details = await Promise.all(added.map((entry) => withDetails(this.folder, entry)));
    this.isLooking = false;
    if (this.isClosed) return;

    const files = [...found, ...deleted].filter(({ type }) => type === "file");
    const suspects = new Set([...(isReplaced ? found : added), ...deleted].map(({ name }) => name));
    for (const name of touched) suspects.add(name);
    const changed = [...new Set(files.map(({ name }) => name))].filter((name) => {
      return suspects.has(name) && this.toldStates.get(name) !== this.stateOf(name);
    });
    this.entries = found;
    this.listener.tell({
      isReplaced,
      added: details.filter((entry) => entry !== null),
      deleted,
      changed,
    });
    for (const { name } of deleted) this.toldStates.delete(name);
    this.lookIfDue();
  }

  /** Watches what lies at the path now. Answers whether that is another directory than before. */
  private followInode(): boolean {
    const stats = statsAt(this.folder);
    const inode = stats?.isDirectory() ? stats.ino : null;
    if (inode === this.inode) return false;
    this.inode = inode;
    this.watcher?.close();
    this.watcher = inode === null ? null : this.watch();
    return true;
  }

  private watch(): FSWatcher | null {
    try {
      const watcher = watch(this.folder, { persistent: false }, (_, name) => {
        if (name) this.touched.add(name);
        this.lookSoon();
      });
      return watcher.on("error", () => this.lookSoon());
    } catch (error) {
      // Most systems have a limit. What the service changes itself is still told.
      console.error(`${this.folder} can't be watched: ${(error as Error).message}`);
      return null;
    }
  }

  /** Another one for each content; empty for a file that is not there. */
  private stateOf(name: string): string {
    const stats = statsAt(join(this.folder, name));
    return stats ? `${stats.ino} ${stats.size} ${stats.mtimeMs}` : "";
  }
}

function without(entries: NamedEntry[], others: NamedEntry[]): NamedEntry[] {
  const types = new Map(others.map(({ name, type }) => [name, type]));
  return entries.filter(({ name, type }) => types.get(name) !== type);
}
