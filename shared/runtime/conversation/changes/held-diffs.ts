import { createAtom, type IAtom } from "mobx";
import type { SnapshotDiff } from "../../../diff/snapshot-diff.ts";

/** The diffs that observers read, and a few more. A space has thousands, each with the texts of its file. */
export class HeldDiffs {
  /** While fewer are read, others stay as well, for rows that come into view again. */
  static readonly roomFor = 50;

  private readonly diffs = new Map<string, SnapshotDiff>();
  private readonly readers = new Map<string, IAtom>();

  /** Keeps the diff, once it has come, for as long as the observer reads it. */
  read(id: string): SnapshotDiff | null {
    const reader =
      this.readers.get(id) ??
      createAtom(
        "diff",
        () => this.readers.set(id, reader),
        () => this.readers.delete(id),
      );
    reader.reportObserved();
    return this.get(id);
  }

  get(id: string): SnapshotDiff | null {
    return this.diffs.get(id) ?? null;
  }

  isAwaited(id: string): boolean {
    return this.readers.has(id) && !this.diffs.has(id);
  }

  set(id: string, diff: SnapshotDiff) {
    this.diffs.set(id, diff);
    this.readers.get(id)?.reportChanged();
    // Diffs come newest first, so those that have a place keep it, unless the new one is read.
    for (const candidate of [id, ...this.diffs.keys()]) {
      if (this.diffs.size <= HeldDiffs.roomFor) return;
      if (!this.readers.has(candidate)) this.diffs.delete(candidate);
    }
  }

  /** Belongs in an action. */
  clear() {
    this.diffs.clear();
    for (const reader of this.readers.values()) reader.reportChanged();
  }
}
