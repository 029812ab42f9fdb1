import initSqlite, { type SAHPoolUtil, type Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import type { Sqlite } from "../sqlite.ts";
import { deleteStorageFolder, storageFolder } from "./storage-folder.ts";
import { WasmSqlite } from "./wasm-sqlite.ts";

export interface PoolFile {
  sqlite: Sqlite;
  /** Only after `sqlite` has been closed. */
  deleteFile(): Promise<void>;
}

/** The database itself, its journals, and one to spare. */
const filesInPool = 4;

/** A window that was just closed may still hold its files for a moment. */
const releaseMs = 5_000;
const retryMs = 20;

/** Opens a database in its folder of the page's storage. Only a worker can do so, and only one at a time. */
export async function openPoolFile(dbFilename: string): Promise<PoolFile> {
  // The other storages of the library need a page that is isolated from other origins.
  Object.assign(globalThis, {
    sqlite3ApiConfig: {
      disable: { vfs: { opfs: true, "opfs-vfs": true, "opfs-wl": true, kvvfs: true } },
    },
  });
  const sqlite3 = await initSqlite();
  const pool = await installPool(sqlite3, storageFolder(dbFilename));
  const connection = new pool.OpfsSAHPoolDb("/database");
  const sqlite = new WasmSqlite(sqlite3, connection);
  // Without shared memory, SQLite writes ahead only where nobody else reads.
  sqlite.exec(`
    PRAGMA locking_mode = EXCLUSIVE;
    PRAGMA journal_mode = WAL;
    PRAGMA temp_store = MEMORY;
  `);
  return {
    sqlite,
    async deleteFile() {
      pool.pauseVfs();
      await deleteStorageFolder(dbFilename);
    },
  };
}

async function installPool(sqlite3: Sqlite3Static, directory: string): Promise<SAHPoolUtil> {
  const giveUpAt = performance.now() + releaseMs;
  const options = {
    directory,
    initialCapacity: filesInPool,
    // As it comes, a pool that fails to open deletes its files.
    preserveOnInitFailure: true,
    forceReinitIfPreviouslyFailed: true,
  };
  for (;;) {
    try {
      return await sqlite3.installOpfsSAHPoolVfs(options);
    } catch (error) {
      if (performance.now() > giveUpAt) throw error;
      await new Promise((resolve) => setTimeout(resolve, retryMs));
    }
  }
}
