import type { SyncDatabaseOptions } from "#shared/sync/engine.ts";

// How the windows of one database file find each other. The one that holds the file's lock hosts the
// engine's core in a worker; each of the others reaches it over a broadcast channel of its own. Every
// window also holds a lock of its own, so that the host notices its end, whichever way it ends.

/** Names the lock of a file, and the channel on which its windows and their host hear of each other. */
export const fileName = (dbFilename: string) => `sync-engine ${dbFilename}`;

export const windowLock = (windowId: string) => `sync-engine window ${windowId}`;

/** Held by the worker itself, so that its window notices when only the worker ends. */
export const workerLock = (hostId: string) => `sync-engine worker ${hostId}`;

/** Which version of the program a window runs, as far as the file is concerned. */
export interface Edition {
  /** As JSON, with the names of the functions that statements call. */
  schema: string;
  /** Absent in pages of before it was told. */
  build?: number;
  /** Decides between pages of one build: the one that was loaded later has the newer program. */
  loadedAt: number;
}

export function isOutdated(edition: Edition, beside: Edition): boolean {
  if (edition.schema === beside.schema) return false;
  const { build = 0 } = edition;
  const { build: buildBeside = 0 } = beside;
  return build === buildBeside ? edition.loadedAt < beside.loadedAt : build < buildBeside;
}

export type BoardMessage =
  /** A new window wants to know the host. */
  | { type: "joined" }
  /** The host has opened the file, so any other one is gone. */
  | { type: "hosted"; hostId: string; edition: Edition }
  /** A window needs tables or functions that this host does not have: it is to leave the file to others. */
  | { type: "outdated"; hostId: string; windowId: string; build?: number }
  /** A window asks for a session over the broadcast channel `line`; a first message confirms it. */
  | { type: "open"; windowId: string; line: string };

/** What a window tells the worker that it has started. */
export type HostMessage =
  | { type: "start"; hostId: string; options: SyncDatabaseOptions; edition: Edition }
  | { type: "open"; windowId: string; line: MessagePort }
  /** Browsers tell windows that the network is back, and not their workers. */
  | { type: "online" }
  /** The worker is about to be ended. */
  | { type: "close" };

/** What the worker tells its window. */
export type HostNews =
  | { type: "started" }
  | { type: "failed"; error: unknown }
  /** No deletion of the file is under way. */
  | { type: "closed" };
