import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";
import type { WriteOperation } from "#shared/sync/write-catalogue.ts";

/** One uploaded change that the caller may make. */
export interface RowUpload {
  table: TableName;
  id: string;
  op: WriteOperation;
  /** The user or computer that has made it. */
  madeBy: string;
  /** Null for a new row. */
  before: SqlRow | null;
  /** The columns that the upload names. */
  values: SqlRow;
  /** What the device held in the table's tracked columns. */
  previous?: SqlRow;
}

/** The say that another part of the service has in uploads, within their transaction. */
export interface UploadRules {
  /** The sentence for the user when a change may not be made. */
  refuse?(upload: RowUpload, after: SqlRow): string | null;
  /** The row to write in the place of `after`. What is ignored counts as carried out. */
  amend(upload: RowUpload, after: SqlRow): SqlRow | "ignore";
  /** All changes of a request have been written. */
  follow(uploads: RowUpload[]): void;
}
