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
import { dirname, join, relative } from "node:path";
import type { Database } from "../database.ts";

interface StagedWrite {
  target: string;
  /** Where the new content waits; null for a file to delete. */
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

  /** Without content the file is deleted. */
  write(target: string, content: Uint8Array | null, done: () => void): void {
    const source = content && join(this.folder, randomUUID());
    if (source) {
      writeFileSync(source, content);
      const mode = statSync(target, { throwIfNoEntry: false })?.mode;
      if (mode) chmodSync(source, mode);
    }
    const write = { target, source, done };
    if (!this.database.inTransaction) {
      carryOut(write);
      done();
      return;
    }
    const earlier = this.staged.get(target)?.source;
    if (earlier) rmSync(earlier, { force: true });
    this.staged.set(target, write);
    // The data folder may have moved until the next start.
    this.database.run("INSERT OR REPLACE INTO staged_writes VALUES (?, ?)", [
      relative(this.dataFolder, target),
      source && relative(this.dataFolder, source),
    ]);
  }

  /** Deletes a file or folder at once, also when the service is killed while it goes through all below it. */
  removeAll(target: string): void {
    const doomed = join(this.folder, randomUUID());
    renameSync(target, doomed);
    rmSync(doomed, { recursive: true });
  }

  /** Where the running transaction has put the content of a file; undefined when it has not changed it. */
  sourceOf(target: string): string | null | undefined {
    return this.staged.get(target)?.source;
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
    for (const { source } of this.staged.values()) if (source) rmSync(source, { force: true });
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
