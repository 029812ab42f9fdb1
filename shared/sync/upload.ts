import type { SqlRow } from "./engine.ts";
import type { WriteOperation } from "./write-catalogue.ts";

/** One change of a row on its way to the service: an element of `ops` in POST /sync. */
export interface SyncUploadOp {
  table: string;
  op: WriteOperation;
  id: string;
  data?: SqlRow;
}

/** What POST /sync answers; a refused operation leaves one sentence for the user in `errors`. */
export interface SyncUploadResponse {
  ok: boolean;
  errors: { message: string }[];
}

export const IDEMPOTENCY_HEADER = "Idempotency-Key";
