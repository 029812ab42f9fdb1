/** A file that a worker has for itself, as browsers open it for their "access handles". */
export interface SyncFile {
  read(into: ArrayBufferView, options: { at: number }): number;
  write(from: ArrayBufferView, options: { at: number }): number;
  flush(): void;
  truncate(size: number): void;
  getSize(): number;
  close(): void;
}

interface Piece {
  start: number;
  end: number;
}

/** As much of the file as is gathered at a time. */
const windowSize = 256 * 1024;
/** SQLite writes a page of its log before the header that stands in front of it. */
const headerRoom = 512;

/**
 * A file whose writes reach the system in few large pieces. SQLite hands over every page of its log in
 * two calls, each of which costs more than what it writes, above all in a private window. What was not
 * flushed can be lost in a crash; SQLite expects that of any file.
 */
export class GatheredWrites implements SyncFile {
  private readonly buffer = new Uint8Array(windowSize);
  /** Where the buffer's first byte belongs in the file. */
  private base = 0;
  /** What of the buffer is written, without pieces that touch each other. */
  private pieces: Piece[] = [];

  /** Of a file that throws when it can't write all. */
  constructor(private readonly file: SyncFile) {}

  /** Passes nothing on, so that a database on a full disk can still be read. */
  read(into: ArrayBufferView, { at }: { at: number }): number {
    const length = this.file.read(into, { at });
    const limit = at + into.byteLength;
    const wanted = this.pieces.filter(({ start, end }) => start < limit && end > at);
    if (wanted.length === 0) return length;
    const bytes = new Uint8Array(into.buffer, into.byteOffset, into.byteLength);
    const known = Math.min(this.getSize(), limit) - at;
    bytes.fill(0, length, known);
    for (const piece of wanted) {
      const start = Math.max(piece.start, at);
      const end = Math.min(piece.end, limit);
      bytes.set(this.buffer.subarray(start - this.base, end - this.base), start - at);
    }
    return known;
  }

  write(from: ArrayBufferView, { at }: { at: number }): number {
    const bytes = new Uint8Array(from.buffer, from.byteOffset, from.byteLength);
    const end = at + bytes.length;
    if (this.pieces.length === 0 || at < this.base || end > this.base + windowSize) {
      this.pass();
      this.base = Math.max(0, at - headerRoom);
    }
    if (end > this.base + windowSize) return this.file.write(bytes, { at });
    this.buffer.set(bytes, at - this.base);
    this.add({ start: at, end });
    return bytes.length;
  }

  flush() {
    this.pass();
    this.file.flush();
  }

  truncate(size: number) {
    this.file.truncate(size);
    this.pieces = this.pieces
      .filter(({ start }) => start < size)
      .map(({ start, end }) => ({ start, end: Math.min(end, size) }));
  }

  getSize(): number {
    return Math.max(this.file.getSize(), ...this.pieces.map(({ end }) => end));
  }

  close() {
    try {
      this.pass();
    } finally {
      this.file.close();
    }
  }

  private add(piece: Piece) {
    const touches = ({ start, end }: Piece) => start <= piece.end && end >= piece.start;
    const touching = this.pieces.filter(touches);
    const start = Math.min(piece.start, ...touching.map((other) => other.start));
    const end = Math.max(piece.end, ...touching.map((other) => other.end));
    this.pieces = [...this.pieces.filter((other) => !touches(other)), { start, end }];
  }

  /** After a failure, everything is kept for the next try: SQLite counts on what it has written before. */
  private pass() {
    for (const { start, end } of this.pieces) {
      this.file.write(this.buffer.subarray(start - this.base, end - this.base), { at: start });
    }
    this.pieces = [];
  }
}
