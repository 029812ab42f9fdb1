import type { SqlValue, StreamParams } from "./engine.ts";

// What the sync engine and the service say to each other over a web socket, as JSON texts. The engine
// opens it at syncPath below the endpoint and says hello; the service answers and then sends what the
// streams select, first all that is new since the engine's positions, later each change.

export const syncPath = "sync/connection";

/**
 * Beside the streams of the definitions the engine follows this one, without parameters: the rows
 * that this database file has uploaded in the last 4 hours, with all their columns.
 */
export const uploadedRowsStream = "uploaded_rows";

/** The service says something at least this often, so a silent line is a broken one. */
export const heartbeatMs = 10_000;

/** Close codes; after all others the engine tries again with the token it has. */
export const closeUnauthorized = 4401;

export type ClientMessage =
  | HelloMessage
  /** A newer token, before the one in use runs out. */
  | { type: "token"; token: string }
  | { type: "subscribe"; stream: StreamRequest }
  | { type: "unsubscribe"; key: number }
  | CompletedMessage;

export interface HelloMessage {
  type: "hello";
  token: string;
  /** The random id of the local database file, which its idempotency keys begin with. */
  databaseId: string;
  /** The last queued operation that has left the queue, in case its answer got lost. */
  completed: number;
  /** Every stream that the engine follows, those of auto definitions included. */
  streams: StreamRequest[];
}

/** Uploads up to this `clientId` have left the queue: the service confirms it in its next changes. */
export interface CompletedMessage {
  type: "completed";
  clientId: number;
}

export interface StreamRequest {
  /** The engine's number for this stream with these parameters. */
  key: number;
  name: string;
  params: StreamParams;
  priority: number;
  /** Where the engine stands, as the service last told it; null when it has nothing. */
  position: string | null;
}

export type ServerMessage =
  | ChangesMessage
  /** There is no such stream, or its parameters are wrong. */
  | { type: "refused"; key: number; message: string }
  /** In the first answer of all with the build of the service's program, if that has a number. */
  | { type: "alive"; build?: number };

/** Takes effect in one local transaction, together with the positions that it reaches. */
export interface ChangesMessage {
  type: "changes";
  streams: StreamChanges[];
  /** The streams now hold all that uploads up to this `clientId` have changed. */
  completed?: number;
}

export interface StreamChanges {
  key: number;
  /**
   * The engine's position means nothing here (another data folder, a stream long unused). What it
   * holds of this stream and does not get again up to `synced` is no longer selected.
   */
  reset?: true;
  puts: RowBatch[];
  /** Rows that the stream no longer selects. */
  removes: { table: string; ids: string[] }[];
  position: string;
  /** Nothing that was there when the engine asked is missing any more. */
  synced: boolean;
}

/** Rows of one table; columns that are not named keep what they hold. The first column is `id`. */
export interface RowBatch {
  table: string;
  columns: string[];
  rows: SqlValue[][];
}
