/** One attempt to upload a transaction. */
export interface SyncUploadLogEntry {
  time: number;
  /** The operations in short, such as "PATCH drive_items 1a2b3c4d". */
  ops: string;
  /** The HTTP status; 0 when no answer came. */
  status: number;
  body: unknown;
}
