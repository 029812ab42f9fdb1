import { randomUUID } from "node:crypto";
import { mkdirSync, type Stats } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { freePathIn } from "#shared/device/disk-paths.ts";
import { trashLastsDays } from "#shared/types/file-changes.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { entryAt } from "./disk-paths.ts";
import type { StagedWrites } from "./staged-writes.ts";

export const trashLastsMs = trashLastsDays * 86_400_000;

export interface DeletedEntry {
  id: string;
  containerId: string;
  /** Where it lay. */
  path: string;
  /** Where it lies meanwhile. */
  place: string;
  stats: Stats;
  deletedAt: number;
}

/**
 * What members and agents have deleted in containers. Its row comes first and goes last, so a service that is killed
 * in between leaves a row without a file, which counts for nothing.
 */
export class EntryTrash {
  private readonly folder: string;

  constructor(
    private readonly database: Database,
    private readonly staged: StagedWrites,
    private readonly clock: Clock,
    dataFolder: string,
  ) {
    this.folder = resolve(dataFolder, "trash");
  }

  /**
   * Takes in what lies at these places on the disk, by their paths in the container. Answers the ids by those
   * paths; what can't be moved has none.
   */
  put(containerId: string, places: ReadonlyMap<string, string>, deletedAt: number) {
    const ids = new Map([...places.keys()].map((path) => [path, randomUUID()]));
    mkdirSync(this.folder, { recursive: true });
    this.database.run(
      "INSERT INTO deleted_entries SELECT value ->> 1, ?, value ->> 0, ? FROM json_each(?)",
      [containerId, deletedAt, JSON.stringify([...ids])],
    );
    for (const [path, place] of places) {
      try {
        this.staged.move(place, this.placeOf(ids.get(path) as string));
      } catch (error) {
        ids.delete(path);
        console.error(`${place} could not be deleted: ${(error as Error).message}`);
      }
    }
    return ids;
  }

  /** The copy of a file that goes with the running transaction. */
  putCopy(containerId: string, path: string, content: Uint8Array, isRunnable: boolean): void {
    const id = randomUUID();
    this.database.transaction(() => {
      this.database.run("INSERT INTO deleted_entries VALUES (?, ?, ?, ?)", [
        id,
        containerId,
        path,
        this.clock.now(),
      ]);
      this.staged.write(this.placeOf(id), content, () => {}, { isRunnable });
    });
  }

  /** What was deleted last at a path. */
  newestAt(containerId: string, path: string): DeletedEntry | null {
    const [newest] = this.select(
      "container_id = ? AND path = ? ORDER BY deleted_at DESC, rowid DESC",
      [containerId, path],
    );
    return newest ?? null;
  }

  find(id: string): DeletedEntry | null {
    return this.select("id = ?", [id])[0] ?? null;
  }

  /** Ids that it does not know are left out. */
  newestFirst(ids: readonly string[]): string[] {
    const condition = "id IN (SELECT value FROM json_each(?)) ORDER BY deleted_at DESC, rowid DESC";
    return this.select(condition, [JSON.stringify(ids)]).map(({ id }) => id);
  }

  /** All that was deleted in these containers. */
  deletedIn(containerIds: readonly string[]): DeletedEntry[] {
    return this.select("container_id IN (SELECT value FROM json_each(?))", [
      JSON.stringify(containerIds),
    ]);
  }

  /** They lie somewhere else now. */
  forget(ids: readonly string[]): void {
    this.database.run("DELETE FROM deleted_entries WHERE id IN (SELECT value FROM json_each(?))", [
      JSON.stringify(ids),
    ]);
  }

  /** Into the folder of its container, which nobody reaches any more: the trash would have it for good. */
  putBack(containerId: string, folder: string): void {
    // What was deleted out of a folder before that comes back into it.
    const deleted = this.deletedIn([containerId]).sort((a, b) => b.deletedAt - a.deletedAt);
    for (const { id, path, place, stats } of deleted) {
      const free = join(folder, freePathIn(folder, path, stats.isFile()));
      mkdirSync(dirname(free), { recursive: true });
      this.staged.move(place, free);
      this.forget([id]);
    }
  }

  removeForGood(ids: readonly string[]): void {
    this.remove("id IN (SELECT value FROM json_each(?))", JSON.stringify(ids));
  }

  /** What was deleted in a container goes for good with it. */
  removeAllOf(containerId: string): void {
    this.remove("container_id = ?", containerId);
  }

  removeExpired(): void {
    this.remove("deleted_at <= ?", this.clock.now() - trashLastsMs);
  }

  private select(condition: string, values: string[]): DeletedEntry[] {
    const found = this.database.all(`SELECT * FROM deleted_entries WHERE ${condition}`, values);
    return found.flatMap(({ id, container_id, path, deleted_at }) => {
      const place = this.placeOf(String(id));
      const stats = entryAt(place);
      if (!stats) return [];
      const address = { containerId: String(container_id), path: String(path) };
      return [{ id: String(id), ...address, place, stats, deletedAt: Number(deleted_at) }];
    });
  }

  private remove(condition: string, value: string | number) {
    this.database.transaction(() => {
      const sql = `DELETE FROM deleted_entries WHERE ${condition} RETURNING id`;
      for (const { id } of this.database.all(sql, [value])) {
        this.staged.removeAll(this.placeOf(String(id)));
      }
    });
  }

  private placeOf(id: string): string {
    return join(this.folder, id);
  }
}
