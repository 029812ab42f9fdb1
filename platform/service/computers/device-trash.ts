import { randomUUID } from "node:crypto";
import { posix } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { ComputerMethods, KeptPath } from "#shared/types/computer-line.ts";
import { computerOffline } from "#shared/types/failure-codes.ts";
import type { DeletionsReply, RestorationsReply, TrashedFile } from "#shared/types/file-changes.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { trashLastsMs } from "../files/entry-trash.ts";
import { Refusal } from "../refusal.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import type { ComputerLine } from "./computer-line.ts";
import type { ConnectedComputers } from "./connected-computers.ts";
import { askComputer, type DeviceFolder, type DeviceFolders } from "./device-folders.ts";

/** There may be very many, and a silent computer is noticed long before. */
const patienceMs = 3_600_000;

const notInTrash = "This is no longer in the trash.";

/** Whether the folder that an entry lay in is still in the drive of its space, or in the trash of that. */
const isConnected = `EXISTS (SELECT 1 FROM drive_items
  WHERE drive_items.space_id = device_trash.space_id AND mount_path = root
    AND drive_items.computer_id = device_trash.computer_id)`;

/** Of an entry and the folder of a device that it lay in, which is still connected to the space. */
interface TrashRow {
  id: string;
  folder: DeviceFolder;
  path: string;
  type: TrashedFile["type"];
  size: number;
  deletedAt: number;
}

/**
 * What members have deleted in folders of devices. The device keeps it, and only the service knows where it lay. Its row
 * comes first and goes last, so whatever ends in between is found when the device is there again.
 */
export class DeviceTrash {
  /** Copies that are on their way to a device. */
  private readonly arriving = new Set<string>();

  constructor(
    private readonly database: Database,
    rows: SyncedRows,
    private readonly folders: DeviceFolders,
    private readonly connected: ConnectedComputers,
    private readonly clock: Clock,
  ) {
    connected.onConnect((line) => void this.compare(line).catch(() => {}));
    rows.onCommitted(
      (write) =>
        Boolean(write?.table === "drive_items" && !write.after && write.before?.mount_path),
      () => {
        for (const line of connected.all) void this.putBackLeft(line).catch(() => {});
      },
    );
  }

  /** Files, and folders with all below them. What is gone already counts as deleted. */
  async delete(folder: DeviceFolder, paths: readonly string[]): Promise<DeletionsReply> {
    const { ids, refused } = await this.take(folder, paths);
    const stays = new Set(refused.map(([path]) => path));
    const trashed = paths.flatMap((path): DeletionsReply["trashed"] => {
      const id = ids.get(path) ?? this.newestAt(folder, path);
      return id && !stays.has(path) ? [[path, id]] : [];
    });
    return { trashed, refused };
  }

  /** Answers its id in the trash. */
  async deleteOne(folder: DeviceFolder, path: string): Promise<string> {
    const { ids, refused } = await this.take(folder, [path]);
    const id = ids.get(path);
    if (refused[0]) throw new Refusal(409, refused[0][1]);
    if (!id) throw new Refusal(404, `"${posix.basename(path)}" is no longer there.`);
    return id;
  }

  /** What was deleted last at a path; null when nothing was. */
  newestAt({ containerId, spaceId }: DeviceFolder, path: string): string | null {
    const found = this.select(spaceId, "device_trash.path = ?", path).filter(
      ({ folder }) => folder.containerId === containerId,
    );
    return found.at(-1)?.id ?? null;
  }

  /** Brings them back to where they lay, with the folders above. Other ids are left out. */
  async restore(spaceId: string, ids: readonly string[]): Promise<RestorationsReply> {
    const reply: RestorationsReply = { restored: [], refused: [] };
    // What was deleted out of a folder before that comes back into it.
    const rows = this.withIds(spaceId, ids).reverse();
    for (const containerId of new Set(rows.map(({ folder }) => folder.containerId))) {
      const ofFolder = rows.filter(({ folder }) => folder.containerId === containerId);
      const { restored, refused } = await this.putBack(ofFolder).catch((error) => {
        if (!(error instanceof Refusal)) throw error;
        return { restored: [], refused: refusalsOf(ofFolder, error.message) };
      });
      reply.restored.push(...restored);
      reply.refused.push(...refused);
    }
    return reply;
  }

  /** What was deleted last at a path, or before that under an id. Answers where it lies now: its name may be taken. */
  async restoreOne(folder: DeviceFolder, path: string, id?: string): Promise<string> {
    const known = id ?? this.newestAt(folder, path);
    const rows = known ? this.withIds(folder.spaceId, [known]) : [];
    if (rows.length === 0) throw new Refusal(404, notInTrash);
    const { restored, refused } = await this.putBack(rows);
    if (restored[0]) return restored[0][1];
    throw new Refusal(409, refused[0]?.[1] ?? notInTrash);
  }

  /** The files of a space that can be brought back, also while their device is offline. */
  list(spaceId: string): TrashedFile[] {
    return this.select(spaceId, "TRUE", null).map(({ folder, type, size, ...file }) => {
      const { containerId } = folder;
      return { ...file, containerId, type, ...(type === "file" && { size }) };
    });
  }

  /** Which of these it knows, each with the device that has it. */
  knownAmong(spaceId: string, ids: readonly string[]): Map<string, string> {
    return new Map(this.withIds(spaceId, ids).map(({ id, folder }) => [id, folder.computerId]));
  }

  /** Deletes for good what was copied elsewhere, unless it no longer has the state that it had then. */
  async removeCopied(folder: DeviceFolder, path: string, state: string): Promise<void> {
    const { ids, refused } = await this.take(folder, [path], state);
    if (refused[0]) throw new Refusal(409, refused[0][1]);
    this.purge(folder.spaceId, [...ids.values()]);
  }

  /** Has a device keep something under an id until it is in its place. When that fails, it is discarded. */
  async whileKept<Result>(
    folder: DeviceFolder,
    path: string,
    use: (id: string) => Promise<Result>,
  ): Promise<Result> {
    const id = randomUUID();
    this.arriving.add(id);
    this.insert(folder, [{ id, path }], true);
    try {
      const result = await use(id);
      this.forget([id]);
      return result;
    } finally {
      this.arriving.delete(id);
      this.discardUnwanted();
    }
  }

  /** Deletes them for good, as soon as their devices are there. */
  purge(spaceId: string, ids: readonly string[]): void {
    const sql = `UPDATE device_trash SET is_unwanted = 1
      WHERE space_id = ? AND id IN (SELECT value FROM json_each(?))`;
    this.database.run(sql, [spaceId, JSON.stringify(ids)]);
    this.discardUnwanted();
  }

  removeExpired(): void {
    const sql = `UPDATE device_trash SET is_unwanted = 1
      WHERE deleted_at <= ? AND is_unwanted = 0 AND ${isConnected}`;
    this.database.run(sql, [this.clock.now() - trashLastsMs]);
    this.discardUnwanted();
  }

  private async take(folder: DeviceFolder, paths: readonly string[], state?: string) {
    const line = this.folders.reach(folder);
    const entries = [...new Set(paths)].map((path) => ({ id: randomUUID() as string, path }));
    const pathOf = new Map(entries.map(({ id, path }) => [id, path]));
    this.insert(folder, entries, false);
    const asked = {
      rootPath: folder.root,
      entries: entries.map((entry) => ({ ...entry, ...(state && { state }) })),
    };
    const answer = await this.ask(line, "fs.keep", asked, [...pathOf.keys()]);
    this.note(answer.kept);
    const ids = new Map(answer.kept.map(({ id }) => [pathOf.get(id), id]));
    this.forget(entries.flatMap(({ id, path }) => (ids.has(path) ? [] : [id])));
    const refused = answer.refused.map(([id, reason]): [string, string] => {
      return [pathOf.get(id) ?? "", reason];
    });
    return { ids, refused };
  }

  private insert(folder: DeviceFolder, entries: readonly KeptPath[], isUnwanted: boolean) {
    const { spaceId, computerId, root } = folder;
    this.database.run(
      `INSERT INTO device_trash
         (id, path, space_id, computer_id, root, deleted_at, is_unwanted, os_username)
       SELECT value ->> 'id', value ->> 'path', ?1, ?2, ?3, ?4, ?5,
         (SELECT os_username FROM computers WHERE id = ?2) FROM json_each(?6)`,
      [spaceId, computerId, root, this.clock.now(), Number(isUnwanted), JSON.stringify(entries)],
    );
  }

  /** The files of one folder. */
  private async putBack(rows: readonly TrashRow[]): Promise<RestorationsReply> {
    const [{ folder }] = rows as [TrashRow];
    const line = this.folders.reach(folder);
    const entries = rows.map(({ id, path }) => ({ id, path }));
    const asked = { rootPath: folder.root, entries };
    const { restored, refused } = await this.ask(line, "fs.putBack", asked);
    this.forget(restored.map(([id]) => id));
    const answered = new Set([...restored, ...refused].map(([id]) => id));
    const missing = rows.filter(({ id }) => !answered.has(id));
    return { restored, refused: [...refused, ...refusalsOf(missing, notInTrash)] };
  }

  /** `newIds` have rows already, which go when the computer has refused the whole. */
  private async ask<Name extends "fs.keep" | "fs.putBack">(
    line: ComputerLine,
    method: Name,
    params: ComputerMethods[Name]["params"],
    newIds: readonly string[] = [],
  ): Promise<ComputerMethods[Name]["result"]> {
    try {
      return await askComputer(line, method, params, { timeoutMs: patienceMs });
    } catch (error) {
      // Else nobody knows yet whether it has happened.
      const isUnsure = !(error instanceof Refusal) || error.status >= 500;
      if (isUnsure) throw new Refusal(503, computerOffline);
      this.forget(newIds);
      throw error;
    }
  }

  private discardUnwanted() {
    for (const line of this.connected.all) void this.discardOn(line).catch(() => {});
  }

  private async discardOn(line: ComputerLine) {
    const ids = this.idsOn(line, "is_unwanted = 1");
    if (ids.length === 0) return;
    const { left } = await line.call("fs.discard", { ids }, { timeoutMs: patienceMs });
    this.forget(ids.filter((id) => !left.includes(id)));
  }

  /** Something may have gone on while nobody heard of it. */
  private async compare(line: ComputerLine) {
    // Not what is deleted from now on: the computer may not have it yet.
    const ids = this.idsOn(line, "is_unwanted = 0");
    await this.discardOn(line);
    if (ids.length === 0) return;
    const { kept, away } = await line.call("fs.findKept", { ids }, { timeoutMs: patienceMs });
    this.note(kept);
    const there = new Set([...kept.map(({ id }) => id), ...away]);
    this.forget(ids.filter((id) => !there.has(id)));
    await this.putBackLeft(line);
  }

  /** What was deleted in folders that are no longer connected goes back into them, as no trash shows it any more. */
  private async putBackLeft(line: ComputerLine) {
    const ids = this.idsOn(line, `is_unwanted = 0 AND type IS NOT NULL AND NOT ${isConnected}`);
    // What was deleted out of a folder before that comes back into it.
    const left = this.database.all(
      `SELECT root, json_group_array(json_object('id', id, 'path', path)
         ORDER BY deleted_at DESC, rowid DESC) AS entries
       FROM device_trash WHERE id IN (SELECT value FROM json_each(?)) GROUP BY root`,
      [JSON.stringify(ids)],
    );
    for (const { root, entries } of left) {
      const asked = { rootPath: String(root), entries: JSON.parse(String(entries)) };
      // A disk that is not plugged in may be so the next time.
      const answer = line.call("fs.putBack", asked, { timeoutMs: patienceMs });
      const { restored } = await answer.catch(() => ({ restored: [] }));
      this.forget(restored.map(([id]) => id));
    }
  }

  private idsOn({ computerId }: ComputerLine, condition: string): string[] {
    // Another user of the system may have the program that is connected.
    const sql = `SELECT id FROM device_trash WHERE computer_id = ? AND ${condition}
      AND ifnull(os_username = (SELECT os_username FROM computers WHERE id = computer_id), 1)`;
    const ids = this.database.all(sql, [computerId]).map(({ id }) => String(id));
    return ids.filter((id) => !this.arriving.has(id));
  }

  private note(kept: ComputerMethods["fs.keep"]["result"]["kept"]) {
    this.database.run(
      `UPDATE device_trash SET type = iif(value ->> 'isDir', 'dir', 'file'), size = value ->> 'size'
       FROM json_each(?) WHERE device_trash.id = value ->> 'id'`,
      [JSON.stringify(kept)],
    );
  }

  private forget(ids: readonly string[]) {
    const sql = "DELETE FROM device_trash WHERE id IN (SELECT value FROM json_each(?))";
    if (ids.length > 0) this.database.run(sql, [JSON.stringify(ids)]);
  }

  private withIds(spaceId: string, ids: readonly string[]): TrashRow[] {
    const condition = "device_trash.id IN (SELECT value FROM json_each(?))";
    return this.select(spaceId, condition, JSON.stringify(ids));
  }

  private select(spaceId: string, condition: string, value: string | null): TrashRow[] {
    const found = this.database.all(
      `SELECT device_trash.*, drive_items.id AS container_id
       FROM device_trash JOIN drive_items
         ON drive_items.space_id = device_trash.space_id AND mount_path = root
         AND drive_items.computer_id = device_trash.computer_id AND drive_items.deleted_at IS NULL
       WHERE device_trash.space_id = ? AND is_unwanted = 0 AND device_trash.type IS NOT NULL
         AND ${condition}
       GROUP BY device_trash.rowid ORDER BY device_trash.deleted_at, device_trash.rowid`,
      value === null ? [spaceId] : [spaceId, value],
    );
    return found.map((row) => trashRow(spaceId, row as SqlRow));
  }
}

function trashRow(spaceId: string, row: SqlRow): TrashRow {
  return {
    id: String(row.id),
    folder: {
      containerId: String(row.container_id),
      spaceId,
      computerId: String(row.computer_id),
      root: String(row.root),
    },
    path: String(row.path),
    type: row.type === "dir" ? "dir" : "file",
    size: Number(row.size),
    deletedAt: Number(row.deleted_at),
  };
}

function refusalsOf(rows: readonly TrashRow[], reason: string): RestorationsReply["refused"] {
  return rows.map(({ id }) => [id, reason]);
}
