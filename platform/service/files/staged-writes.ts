import { randomUUID } from "node:crypto";
import {
  chmodSync,
  mkdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { Database } from "../database.ts";
import { entryAt } from "./disk-paths.ts";

interface StagedWrite {
  target: string;
  /** What shall lie there, such as new content that waits; null for a file to delete. */
  source: string | null;
  /** Calls back when it has happened. */
  done(): void;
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

  /** Without content the file is deleted. */
  write(target: string, content: Uint8Array | null, done: () => void): void {
    const source = content && this.newPlace();
    if (source) {
      writeFileSync(source, content);
      const mode = statSync(target, { throwIfNoEntry: false })?.mode;
      if (mode) chmodSync(source, mode);
    }
    const earlier = this.staged.get(target)?.source;
    if (earlier) rmSync(earlier, { force: true });
    this.stage({ target, source, done });
  }

  /** Deletes a file or folder with all below it, if there is one. It is gone at once, whatever it holds. */
  removeAll(doomed: string): void {
    if (!entryAt(doomed)) return;
    const target = this.newPlace();
    const remove = () => void rm(target, { recursive: true, force: true }).catch(() => {});
    this.stage({ target, source: doomed, done: remove });
  }

  /** Where the running transaction has put the content of a file; undefined when it has not changed it. */
  sourceOf(target: string): string | null | undefined {
    return this.staged.get(target)?.source;
  }

  private stage(write: StagedWrite) {
    if (!this.database.inTransaction) {
      carryOut(write);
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
    rmSync(this.folder, { recursive: true, force: true });
    mkdirSync(this.folder);
  }

  private finish() {
    if (this.staged.size === 0) return;
    const writes = [...this.staged.values()];
    this.staged.clear();
    for (const write of writes) tryToCarryOut(write);
    this.database.derivedTransaction(() => this.database.run("DELETE FROM staged_writes"));
    for (const { done } of writes) done();
  }

  private drop() {
    for (const { source } of this.staged.values()) {
      // What was to be deleted lies elsewhere, and stays.
      if (source && dirname(source) === this.folder) rmSync(source, { force: true });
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
    // One of an earlier start may have been in place already.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    console.error(`${write.target} could not be changed: ${(error as Error).message}`);
  }
}
