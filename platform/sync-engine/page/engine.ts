import type { SyncDatabaseOptions, SyncEngineModule } from "#shared/sync/engine.ts";
import { keepSpareWorker } from "#shared/sync/spare-worker.ts";
import { WindowDatabase } from "../window-database.ts";
import { fileName } from "./board.ts";
import { HostAccess } from "./host-access.ts";
import { startHostWorker } from "./own-host.ts";
import { deleteStorageFolder } from "./storage-folder.ts";

/** The sync engine of a page; loaded when the page opens its first database. */
export const SyncDatabase: SyncEngineModule["SyncDatabase"] = class extends WindowDatabase {
  private readonly host: HostAccess;
  private readonly dbFilename: string;

  constructor(options: SyncDatabaseOptions) {
    const host = new HostAccess(options);
    super(host);
    this.host = host;
    this.dbFilename = options.database.dbFilename;
  }

  override async disconnectAndClear() {
    try {
      await super.disconnectAndClear();
      this.host.close();
    } catch {
      // A file that no core can open is deleted as it lies there.
      await this.close();
      const { dbFilename } = this;
      await navigator.locks.request(fileName(dbFilename), () => deleteStorageFolder(dbFilename));
    }
  }

  override async close() {
    await super.close();
    this.host.close();
  }
};

export const prepare: SyncEngineModule["prepare"] = () => keepSpareWorker(startHostWorker);

export const deleteDatabase: SyncEngineModule["deleteDatabase"] = (dbFilename) =>
  navigator.locks.request(fileName(dbFilename), { ifAvailable: true }, (lock) => {
    if (!lock) throw new Error(`A window has ${dbFilename} open`);
    return deleteStorageFolder(dbFilename);
  });
