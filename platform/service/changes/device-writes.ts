import { randomUUID } from "node:crypto";
import { contentHash } from "#shared/device/content-hash.ts";
import type { ConnectedComputers } from "../computers/connected-computers.ts";
import type { DeviceFolder, DeviceFolders } from "../computers/device-folders.ts";
import type { DeviceTrash } from "../computers/device-trash.ts";
import type { Database } from "../database.ts";
import type { Bytes } from "../files/file-place.ts";
import { Refusal } from "../refusal.ts";

/** Null where no file lies. */
export type Content = Bytes | null;

/** A file on a device that a transaction changes. */
export interface ChangedFile {
  folder: DeviceFolder;
  /** By way of any links. */
  path: string;
  /** As the transaction finds it. */
  found: Content;
  /** As the device has it by now. */
  sent: Content;
  /** Is to be so when it is made anew. */
  isRunnable?: boolean;
  /** Of what is remembered of it. */
  writeId?: string;
}

/**
 * Writes files on devices for transactions that are not saved yet. What they had is remembered until then: when the
 * service is killed or a device lost in between, it is put back as soon as the device is there again.
 */
export class DeviceWrites {
  /** Of transactions that are still on their way. */
  private readonly awaited = new Set<string>();

  constructor(
    private readonly database: Database,
    private readonly folders: DeviceFolders,
    private readonly trash: DeviceTrash,
    connected: ConnectedComputers,
  ) {
    connected.onConnect(({ computerId }) => void this.putBackOn(computerId).catch(() => {}));
  }

  /** Answers false when the device has another content by now. */
  async write(file: ChangedFile, content: Content): Promise<boolean> {
    const { folder, path, found, sent, isRunnable } = file;
    file.writeId ??= randomUUID();
    this.awaited.add(file.writeId);
    this.database.run("INSERT OR REPLACE INTO device_writes VALUES (?, ?, ?, ?, ?, ?, ?)", [
      file.writeId,
      folder.computerId,
      JSON.stringify(folder),
      path,
      found,
      content,
      Number(isRunnable ?? false),
    ]);
    // It may happen although no answer comes.
    file.sent = content;
    const isWritten = await this.put(folder, path, sent, content, isRunnable);
    if (!isWritten) this.forget([file]);
    return isWritten;
  }

  /** They stay as they are: to be called in the transaction. */
  forget(files: Iterable<ChangedFile>): void {
    const ids = [...files].flatMap(({ writeId }) => writeId ?? []);
    if (ids.length === 0) return;
    for (const id of ids) this.awaited.delete(id);
    const sql = "DELETE FROM device_writes WHERE id IN (SELECT value FROM json_each(?))";
    this.database.run(sql, [JSON.stringify(ids)]);
  }

  /** What others have written since stays. A device that is gone meanwhile gets back what it had when it returns. */
  async takeBack(files: Iterable<ChangedFile>): Promise<void> {
    for (const file of files) {
      const { folder, path, found, sent, isRunnable, writeId } = file;
      if (!writeId) continue;
      try {
        if (!isSame(sent, found)) await this.put(folder, path, sent, found, isRunnable);
        this.forget([file]);
      } catch {
        this.awaited.delete(writeId);
      }
    }
  }

  private async putBackOn(computerId: string) {
    const sql = "SELECT * FROM device_writes WHERE computer_id = ?";
    for (const row of this.database.all(sql, [computerId])) {
      const [writeId, path] = [String(row.id), String(row.path)];
      const [found, sent] = [row.found as Content, row.sent as Content];
      if (this.awaited.has(writeId)) continue;
      const folder: DeviceFolder = JSON.parse(String(row.folder));
      try {
        const isLeft = isSame(await this.folders.read(folder, path), sent);
        if (isLeft) await this.put(folder, path, sent, found, row.is_runnable === 1);
      } catch (error) {
        // It is gone for another time.
        if (!(error instanceof Refusal) || error.status >= 500) return;
      }
      this.forget([{ folder, path, found, sent, writeId }]);
    }
  }

  private async put(
    folder: DeviceFolder,
    path: string,
    known: Content,
    content: Content,
    isRunnable = false,
  ) {
    if (content) {
      return this.folders.write(folder, path, content, contentHash(known), isRunnable);
    }
    // Whatever it holds by now comes back from there.
    await this.trash.deleteOne(folder, path);
    return true;
  }
}

export function isSame(one: Content, other: Content): boolean {
  return one && other ? Buffer.compare(one, other) === 0 : one === other;
}
