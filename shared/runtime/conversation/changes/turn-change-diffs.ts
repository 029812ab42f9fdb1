import { action, observable, runInAction, untracked } from "mobx";
import type { SnapshotDiff } from "../../../diff/snapshot-diff.ts";
import { isTextFilePath } from "../../../types/file-types.ts";
import type { LineStats } from "../thread/display/file-edit-lines.ts";
import { HeldDiffs } from "./held-diffs.ts";
import type { TurnChangePath } from "./turn-change.ts";
import type { TurnChangesStore } from "./turn-changes-store.ts";

export type TurnChangeDiff = SnapshotDiff;

/** The line counts of each changed file and the diffs of those in view, computed from their snapshots. */
export class TurnChangeDiffs {
  /** Each load makes two requests, and the page needs connections for other things too. */
  private static readonly loadsAtOnce = 4;

  readonly lineStats = observable.map<string, LineStats>({}, { deep: false });
  private readonly held = new HeldDiffs();
  private readonly loading = new Map<string, Promise<TurnChangeDiff | null>>();
  /** The `updatedAt` that a row had when its diff was last asked for, unless that has worked. */
  private readonly triedAt = new Map<string, number>();
  private readonly countedAt = new Map<string, number>();
  /** The next to load is the last. */
  private queue: TurnChangePath[] = [];
  private generation = 0;

  constructor(private readonly owner: TurnChangesStore) {}

  async get(row: TurnChangePath): Promise<TurnChangeDiff | null> {
    const diff = this.held.get(row.id);
    if (diff && this.isCounted(row)) return diff;
    const running = this.loading.get(row.id);
    if (!running) return this.start(row);
    const isOlder = (this.triedAt.get(row.id) ?? 0) < row.updatedAt;
    return isOlder ? running.then(() => this.get(row)) : running;
  }

  /** For an observer, which keeps the diff in memory. One that was let go is loaded again, before others. */
  read(row: TurnChangePath): TurnChangeDiff | null {
    const diff = this.held.read(row.id);
    if (!diff && this.isCounted(row) && this.isMissing(row) && this.mayLoad(row)) {
      this.queue.push(row);
      untracked(() => this.loadNext());
    }
    return diff;
  }

  /** Loads what is missing, newest first. Inside a reaction, it runs again whenever there may be more. */
  ensureForThread(threadId: string) {
    const missing = this.owner.index.pathsOfThread
      .get(threadId)
      .filter((row) => this.isMissing(row) && this.changeToDiff(row) && this.mayLoad(row));
    this.cancelForThread(threadId);
    this.queue = this.queue.concat(missing);
    untracked(() => this.loadNext());
  }

  cancelForThread(threadId: string) {
    this.queue = this.queue.filter((row) => row.threadId !== threadId);
  }

  @action clear() {
    this.generation++;
    this.queue = [];
    this.held.clear();
    for (const map of [this.lineStats, this.loading, this.triedAt, this.countedAt]) map.clear();
  }

  /** A decision moves `updatedAt` too, but only a pending file can have been written again. */
  private isCounted({ id, status, updatedAt }: TurnChangePath): boolean {
    const countedAt = this.countedAt.get(id);
    return countedAt !== undefined && (countedAt === updatedAt || status !== "pending");
  }

  private isMissing(row: TurnChangePath): boolean {
    return !this.isCounted(row) || this.held.isAwaited(row.id);
  }

  /** What has failed gets another try when its computer, or the service, is back. */
  private mayLoad(row: TurnChangePath): boolean {
    if (this.owner.isReachable(row)) return this.triedAt.get(row.id) !== row.updatedAt;
    this.triedAt.delete(row.id);
    return false;
  }

  private changeToDiff(row: TurnChangePath) {
    const change = isTextFilePath(row.path) ? this.owner.findChangeForPath(row) : null;
    return change?.status === "expired" ? null : change;
  }

  private loadNext() {
    while (this.loading.size < TurnChangeDiffs.loadsAtOnce) {
      const place = this.queue.findLastIndex(({ id }) => !this.loading.has(id));
      const [row] = place < 0 ? [] : this.queue.splice(place, 1);
      if (!row) return;
      if (this.isMissing(row)) void this.start(row);
    }
  }

  private start(row: TurnChangePath): Promise<TurnChangeDiff | null> {
    const { generation } = this;
    const finish = (diff: TurnChangeDiff | null) => {
      if (generation !== this.generation) return null;
      this.loading.delete(row.id);
      if (diff) {
        this.triedAt.delete(row.id);
        this.countedAt.set(row.id, row.updatedAt);
        runInAction(() => {
          this.lineStats.set(row.id, diff.lineStats);
          this.held.set(row.id, diff);
        });
      }
      this.loadNext();
      return diff;
    };
    const load = this.load(row).then(finish, () => finish(null));
    this.loading.set(row.id, load);
    this.triedAt.set(row.id, row.updatedAt);
    return load;
  }

  private async load(row: TurnChangePath): Promise<TurnChangeDiff | null> {
    const change = this.changeToDiff(row);
    if (!change) return null;
    const [{ buildSnapshotDiff }, before, after] = await Promise.all([
      import("../../../diff/snapshot-diff.ts"),
      this.owner.service.readSnapshot(change, row.path, "before"),
      this.owner.service.readSnapshot(change, row.path, "after"),
    ]);
    return buildSnapshotDiff(before, after);
  }
}
