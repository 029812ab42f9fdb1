/*
 * Reads and trims the tables upload_queue and sync_transactions of the local file. next() hands
 * out the oldest transaction whole but leaves it queued; complete() then deletes everything up to
 * its last operation. completed rises as operations leave, which tells a caller whether a sending
 * has got anything through.
 */
import type { CrudEntry } from "#shared/sync/engine.ts";
import { idempotencyKey } from "#shared/sync/upload.ts";
import type { LocalFile } from "./local-file.ts";
import type { QueuedTransaction } from "./session.ts";

/** The local changes that the service has not got yet, as the triggers of the synced tables note them. */
export class UploadQueue {
  constructor(
    private readonly file: LocalFile,
    private readonly databaseId: string,
  ) {}

  get isEmpty(): boolean {
    return this.file.run("SELECT 1 FROM upload_queue LIMIT 1").rows.length === 0;
  }

  /** The last operation that has left the queue. */
  get completed(): number {
    // With ids 5 and 6 queued this gives 4. Once both are gone min(id) is null, and
    // sqlite_sequence still knows 6; a queue never used gives 0.
    const { rows } = this.file.run(
      `SELECT coalesce(
         (SELECT min(id) - 1 FROM upload_queue),
         (SELECT seq FROM sqlite_sequence WHERE name = 'upload_queue'), 0) AS id`,
    );
    return rows[0]?.id as number;
  }

  next(): QueuedTransaction | null {
    // Without a row in sync_transactions min(last_id) is null, so the comparison matches nothing
    // and the answer is null.
    const { rows } = this.file.run(
      `SELECT id, data FROM upload_queue
       WHERE id <= (SELECT min(last_id) FROM sync_transactions) ORDER BY id`,
    );
    if (rows.length === 0) return null;
    const operations = rows.map(({ data }) => JSON.parse(data as string));
    const crud = operations.map((operation, index): CrudEntry => {
      const { op, type, id, data: opData, previous, parentId } = operation;
      const entry = { clientId: rows[index]?.id as number, op, table: type, id };
      return {
        ...entry,
        ...(opData && { opData }),
        ...(previous && { previous }),
        ...(parentId && { parentId }),
      };
    });
    // Earlier versions have left operations without a key.
    const key = operations[0].key ?? rows[0]?.id;
    return { crud, idempotencyKey: idempotencyKey(this.databaseId, key) };
  }

  complete(clientId: number) {
    this.file.run("DELETE FROM upload_queue WHERE id <= ?", [clientId]);
    this.file.run("DELETE FROM sync_transactions WHERE last_id <= ?", [clientId]);
  }
}
