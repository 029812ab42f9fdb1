import type { SyncIntent, SyncScope } from "../../../sync/definitions.ts";
import type { SqlRow, StreamParams } from "../../../sync/engine.ts";
import type { Query } from "../db/query.ts";
import type { LocalAvailability } from "./availability-state.ts";

export interface SyncWatchOptions {
  /** The parameters of an on-demand definition. */
  params?: () => StreamParams;
  /** Where the data belongs; by default the parameters name it. */
  scope?: () => SyncScope | null;
  /** How soon an on-demand definition is needed; an automatic one takes none. */
  intent?: SyncIntent;
  /** Reads the rows from the local tables, and follows them. */
  local?: () => Query;
  onRows?: (rows: SqlRow[]) => void;
  /** While it answers true, the data stays on the device. */
  protectWhile?: () => boolean;
  /** Seconds for which the rows stay when nobody holds them any more. */
  ttl?: number;
}

export type RemoteSyncState = "none" | "pending" | "ready" | "error";

export interface SyncWatchHandle {
  /** Whether the local tables have rows. */
  readonly local: LocalAvailability;
  /** Whether the service has sent what it has. */
  readonly remote: RemoteSyncState;
  /** It had done so before this watch was first asked. */
  readonly wasSynced: boolean;
  /** There is nothing to show, and nothing comes. */
  readonly showRemoteError: boolean;
  waitForLocal(): Promise<void>;
  /** Never rejects: `remote` tells what came of it. */
  waitForFirstSync(): Promise<void>;
  dispose(): void;
}
