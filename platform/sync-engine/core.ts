import type { TableDefinition } from "#shared/sync/schema/table.ts";
import type { EngineSession, EngineWindow } from "./session.ts";
import type { Sqlite } from "./sqlite.ts";
import type { Surroundings } from "./surroundings.ts";

export interface SyncCoreOptions {
  sqlite: Sqlite;
  schema: Readonly<Record<string, TableDefinition>>;
  surroundings: Surroundings;
  /** Called once the core has closed the file, to delete it. */
  deleteFile(): Promise<void>;
}

/**
 * The one engine of a database file: it owns the file and the connection to the service and serves all
 * windows. Whoever hosts it opens a session for each window and closes that of a window that has gone.
 */
export interface SyncCore {
  /** `windowId` is the window's own for as long as it lives, also when another core takes over. */
  openSession(windowId: string, window: EngineWindow): EngineSession;
  /** The network is back: whatever waits to try again does so now. */
  online(): void;
  /** Closes the file; the host ends. */
  close(): void;
}

export type CreateSyncCore = (options: SyncCoreOptions) => SyncCore;
