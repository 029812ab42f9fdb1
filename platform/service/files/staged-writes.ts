import { randomUUID } from "node:crypto";
import {
  chmodSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { isSameDisk } from "#shared/device/disk-paths.ts";
import { flushFolderNow } from "#shared/device/flushed-files.ts";
import { removeTree, removeTreeNow } from "#shared/device/remove-tree.ts";
import type { Database } from "../database.ts";
import { entryAt, nearestFolder } from "./disk-paths.ts";

/** Of what waits on another disk, and of the link to it. */
const stagedPrefix = ".unfinished-";

interface StagedWrite {
  target: string;
  /** What shall lie there, such as new content that waits; null for a file to delete. */
  source: string | null;
  /** The source goes when the transaction fails. */
  isNew: boolean;
  /** Calls back when it has happened. */
  done(): void;
}

export interface WriteOptions {
  /** Fails when the file must not be replaced any more. */
  check?(): void;
  /** For a file that is made anew. */
  isRunnable?: boolean;
}

/**
 * Changes files together with the database: what a transaction writes takes its place when that is saved,
 * and never when it fails. A service that is killed in between goes on with it at its next start.
 */
export class StagedWrites {
  private readonly dataFolder: string;
  private readonly staged = new Map<string, StagedWrite>();

  constructor(
    private readonly database: Database,
    dataFolder: string,
  ) {
    this.dataFolder = realpathSync(dataFolder);
    this.finishEarlier();
    database.onCommit(() => this.finish());
    database.onRollback(() => this.drop());
  }

  /** For content on its way to its place. What is left there goes with the next start. */
  newPlace(): string {
    return join(this.folder, randomUUID());
  }

  /**
   * The same for content that can be renamed to `target`. Where another disk is mounted it waits beside that, and
   * the next start finds it by a link.
   */
  placeFor(target: string): string {
    const folder = nearestFolder(target);
    if (isSameDisk(this.folder, folder)) return this.newPlace();
    const name = `${stagedPrefix}${randomUUID()}`;
    symlinkSync(relative(this.folder, join(folder, name)), join(this.folder, name));
    return join(folder, name);
  }

  /** Removes what is left at such a place. */
  async discard(place: string): Promise<void> {
    await removeTree(place);
    this.forget(place);
  }

  /** Moves a file or folder, also from disk to disk. It appears once it is whole. */
  move(from: string, to: string): void {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    }
    const copy = this.placeFor(to);
    try {
      cpSync(from, copy, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
      flushFolderNow(copy);
      renameSync(copy, to);
    } finally {
      this.discardNow(copy);
    }
    removeTreeNow(from);
  }

  /** Without content the file is deleted. */
  write(
    target: string,
    content: Uint8Array | null,
    done: () => void,
    { check, isRunnable }: WriteOptions = {},
  ): void {
    const source = content && this.placeFor(target);
    if (source) {
      try {
        writeFileSync(source, content, { flush: true, mode: isRunnable ? 0o777 : 0o666 });
        const mode = statSync(target, { throwIfNoEntry: false })?.mode;
        if (mode) chmodSync(source, mode);
        // To reach the disk takes a while, in which others may have written.
        check?.();
      } catch (error) {
        // A full disk needs the room.
        this.discardNow(source);
        throw error;
      }
    }
    const earlier = this.staged.get(target)?.source;
    if (earlier) this.discardNow(earlier);
    this.stage({ target, source, isNew: true, done });
  }

  /** Deletes a file or folder with all below it, if there is one. It is gone at once, whatever it holds. */
  removeAll(doomed: string): void {
    if (!entryAt(doomed)) return;
    const target = this.placeFor(doomed);
    const remove = () => void this.discard(target).catch(() => {});
    this.stage({ target, source: doomed, isNew: false, done: remove });
  }

  /** Where the running transaction has put the content of a file; undefined when it has not changed it. */
  sourceOf(target: string): string | null | undefined {
    return this.staged.get(target)?.source;
  }

  private stage(write: StagedWrite) {
    if (!this.database.inTransaction) {
      try {
        carryOut(write);
      } finally {
        if (write.isNew && write.source) this.discardNow(write.source);
      }
      write.done();
      return;
    }
    const { target, source } = write;
    this.staged.set(target, write);
    // The data folder may have moved until the next start.
    this.database.run("INSERT OR REPLACE INTO staged_writes VALUES (?, ?)", [
      relative(this.dataFolder, target),
      source && relative(this.dataFolder, source),
    ]);
  }

  private get folder() {
    return join(this.dataFolder, "unfinished");
  }

  private finishEarlier() {
    for (const { target, source } of this.database.all("SELECT * FROM staged_writes")) {
      tryToCarryOut({
        target: join(this.dataFolder, String(target)),
        source: source ? join(this.dataFolder, String(source)) : null,
      });
    }
    this.database.run("DELETE FROM staged_writes");
    mkdirSync(this.folder, { recursive: true });
    for (const name of readdirSync(this.folder)) {
      // Others may be links of users on their way.
      if (!name.startsWith(stagedPrefix)) continue;
      const elsewhere = join(this.folder, readlinkSync(join(this.folder, name)));
      removeTreeNow(elsewhere);
    }
    removeTreeNow(this.folder);
    mkdirSync(this.folder, 0o700);
  }

  private discardNow(place: string) {
    removeTreeNow(place);
    this.forget(place);
  }

  private forget(place: string) {
    const isElsewhere = dirname(place) !== this.folder;
    if (isElsewhere) rmSync(join(this.folder, basename(place)), { force: true });
  }

  private finish() {
    if (this.staged.size === 0) return;
    const writes = [...this.staged.values()];
    this.staged.clear();
    for (const write of writes) {
      tryToCarryOut(write);
      if (write.isNew && write.source) this.forget(write.source);
    }
    const forget = () => this.database.run("DELETE FROM staged_writes");
    // Somebody may make a deleted file anew at once. After a power failure, the next start would delete that as well.
    const hasDeleted = writes.some(({ source, isNew }) => !source || !isNew);
    if (hasDeleted) this.database.transaction(forget);
    else this.database.derivedTransaction(forget);
    for (const { done } of writes) done();
  }

  private drop() {
    for (const { source, isNew } of this.staged.values()) {
      if (source && isNew) this.discardNow(source);
    }
    this.staged.clear();
  }
}

function carryOut({ target, source }: Pick<StagedWrite, "target" | "source">) {
  if (!source) return rmSync(target, { force: true });
  mkdirSync(dirname(target), { recursive: true });
  renameSync(source, target);
}

/** The transaction is saved, so nothing can be refused any more. */
function tryToCarryOut(write: Pick<StagedWrite, "target" | "source">) {
  try {
    carryOut(write);
  } catch (error) {
    // A write of an earlier start may have been in place already.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    console.error(`${write.target} could not be changed: ${(error as Error).message}`);
  }
}
