import type { SqlRow } from "./engine.ts";
import type { WriteOperation } from "./write-catalogue.ts";

/** One change of a row on its way to the service: an element of `ops` in POST /sync. */
export interface SyncUploadOp {
  table: string;
  op: WriteOperation;
  id: string;
  data?: SqlRow;
  /** What the device held in the table's tracked columns before an update. */
  previous?: SqlRow;
  /** The folder in which the device has put a drive item. Its path may be another one by now. */
  parentId?: string;
}

/** What POST /sync answers; a refused operation leaves one sentence for the user in `errors`. */
export interface SyncUploadResponse {
  ok: boolean;
  errors: { message: string }[];
}

/** Names an upload for good, so that the service carries it out once however often it is sent. */
export const idempotencyHeader = "Idempotency-Key";

/** @param number is drawn for the transaction, and stays with it until the service has answered. */
export function idempotencyKey(databaseId: string, number: string): string {
  return `${databaseId}:${number}`;
}

/** The id of the local database file that made a key; null for a key of another form. */
export function databaseOfKey(key: string): string | null {
  return /^(.+):\d+$/.exec(key)?.[1] ?? null;
}
