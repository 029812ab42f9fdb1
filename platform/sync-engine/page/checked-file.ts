import type { SyncFile } from "./gathered-writes.ts";

/**
 * A file that reads and writes all that it is asked for, or throws. In a private window, Chromium doesn't throw:
 * it answers the number of its error, made positive, which looks like a great length. Taken for one, a read
 * that has failed would give SQLite a page of whatever was in memory.
 */
export class CheckedFile implements SyncFile {
  private size = 0;
  private hasWarned = false;
  private isGone = false;

  constructor(
    private readonly file: SyncFile,
    /** Called when the browser has closed or removed the file by itself. */
    private readonly gone: (reason: Error) => void,
  ) {}

  read(into: ArrayBufferView, { at }: { at: number }): number {
    return this.attempt(() =>
      passAll(into, (rest, done) => this.file.read(rest, { at: at + done })),
    );
  }

  write(from: ArrayBufferView, { at }: { at: number }): number {
    return this.attempt(() => {
      const written = passAll(from, (rest, done) => this.file.write(rest, { at: at + done }));
      if (written < from.byteLength) throw new Error("The storage takes no more");
      return written;
    });
  }

  flush() {
    this.attempt(() => this.file.flush());
    this.hasWarned = false;
  }

  truncate(size: number) {
    this.attempt(() => {
      this.file.truncate(size);
      if (this.file.getSize() !== size) throw new Error("The storage keeps its size");
    });
  }

  /** SQLite can't bear an error here. */
  getSize(): number {
    if (this.isGone) return this.size;
    try {
      this.size = checkedSize(this.file);
    } catch (error) {
      this.isGone = true;
      this.gone(error as Error);
    }
    return this.size;
  }

  close() {
    this.file.close();
  }

  private attempt<Result>(act: () => Result): Result {
    try {
      return act();
    } catch (error) {
      // SQLite tries again with every change.
      if (!this.hasWarned) console.warn("[sync] the storage of the local database fails:", error);
      this.hasWarned = true;
      this.getSize();
      throw error;
    }
  }
}

function passAll(bytes: ArrayBufferView, pass: (rest: Uint8Array, done: number) => number): number {
  let done = 0;
  while (done < bytes.byteLength) {
    const rest = new Uint8Array(bytes.buffer, bytes.byteOffset + done, bytes.byteLength - done);
    const length = pass(rest, done);
    if (length > rest.length) throw new Error(`The storage has failed with error ${length | 0}`);
    if (length === 0) break;
    done += length;
  }
  return done;
}

function checkedSize(file: SyncFile): number {
  const size = file.getSize();
  if (!Number.isSafeInteger(size)) throw new Error("The browser has removed the local database");
  return size;
}
