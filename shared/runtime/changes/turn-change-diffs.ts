import { action, observable, runInAction, untracked } from "mobx";
import { isBinaryFilePath } from "../../diff/binary-files.ts";
import type { SnapshotDiff } from "../../diff/snapshot-diff.ts";
import { changeDisplayPath, type TurnChangePath } from "./turn-change.ts";
import type { TurnChangesStore } from "./turn-changes-store.ts";

export type TurnChangeDiff = SnapshotDiff;

/** The line diff of each changed file, computed from its two snapshots. */
export class TurnChangeDiffs {
  /** Each load makes two requests, and the page needs connections for other things too. */
  private static readonly loadsAtOnce = 4;

  readonly byPathId = observable.map<string, TurnChangeDiff>({}, { deep: false });
  private readonly loading = new Map<string, Promise<TurnChangeDiff | null>>();
  /** The `updatedAt` that a row had when its diff was last asked for, and when that last worked. */
  private readonly triedAt = new Map<string, number>();
  private readonly loadedAt = new Map<string, number>();
  /** The next to load is the last. */
  private queue: TurnChangePath[] = [];
  private generation = 0;

  constructor(private readonly owner: TurnChangesStore) {}

  async get(row: TurnChangePath): Promise<TurnChangeDiff | null> {
    if (this.isCurrent(row)) return this.byPathId.get(row.id) ?? null;
    const running = this.loading.get(row.id);
    if (!running) return this.start(row);
    const isOlder = (this.triedAt.get(row.id) ?? 0) < row.updatedAt;
    return isOlder ? running.then(() => this.get(row)) : running;
  }

  /** Loads what is missing, newest first. Inside a reaction, it runs again whenever there may be more. */
  ensureForThread(threadId: string) {
    const missing = this.owner.index.pathsOfThread.get(threadId).filter((row) => {
      if (this.isCurrent(row) || !this.changeToDiff(row)) return false;
      if (this.owner.isReachable(row)) return this.triedAt.get(row.id) !== row.updatedAt;
      // What has failed gets another try when its computer, or the service, is back.
      this.triedAt.delete(row.id);
      return false;
    });
    this.cancelForThread(threadId);
    this.queue = this.queue.concat(missing);
    untracked(() => this.loadNext());
  }

  cancelForThread(threadId: string) {
    this.queue = this.queue.filter((row) => row.threadId !== threadId);
  }

  forMessagePath(
    messageId: string,
    containerId: string | null | undefined,
    displayPath: string,
  ): TurnChangeDiff | null {
    const isWanted = (row: TurnChangePath) =>
      row.containerId === (containerId ?? undefined) && changeDisplayPath(row) === displayPath;
    const row = this.owner.index.pathsOfMessage.get(messageId).findLast(isWanted);
    return (row && this.byPathId.get(row.id)) ?? null;
  }

  @action clear() {
    this.generation++;
    this.queue = [];
    for (const map of [this.byPathId, this.loading, this.triedAt, this.loadedAt]) map.clear();
  }

  /** A decision moves `updatedAt` too, but only a pending file can have been written again. */
  private isCurrent({ id, status, updatedAt }: TurnChangePath): boolean {
    const loadedAt = this.loadedAt.get(id);
    return loadedAt !== undefined && (loadedAt === updatedAt || status !== "pending");
  }

  private changeToDiff(row: TurnChangePath) {
    const change = isBinaryFilePath(row.path) ? null : this.owner.findChangeForPath(row);
    return change?.status === "expired" ? null : change;
  }

  private loadNext() {
    while (this.loading.size < TurnChangeDiffs.loadsAtOnce) {
      const place = this.queue.findLastIndex(({ id }) => !this.loading.has(id));
      const [row] = place < 0 ? [] : this.queue.splice(place, 1);
      if (!row) return;
      if (!this.isCurrent(row)) void this.start(row);
    }
  }

  private start(row: TurnChangePath): Promise<TurnChangeDiff | null> {
    const { generation } = this;
    const finish = (diff: TurnChangeDiff | null) => {
      if (generation !== this.generation) return null;
      this.loading.delete(row.id);
      if (diff) {
        this.loadedAt.set(row.id, row.updatedAt);
        runInAction(() => this.byPathId.set(row.id, diff));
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
      import("../../diff/snapshot-diff.ts"),
      this.owner.service.readSnapshot(change, row.path, "before"),
      this.owner.service.readSnapshot(change, row.path, "after"),
    ]);
    return buildSnapshotDiff(before, after);
  }
}
