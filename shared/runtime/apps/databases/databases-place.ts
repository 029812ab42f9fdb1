import { selectDatabases } from "../../../sync/queries/vault.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { StorePlace } from "../../ground/stores/store-place.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { DatabaseRow } from "./database-entry.ts";
import type { DatabasesStore } from "./databases-store.ts";

/** The databases of the open space. Calls of the agent show their names; all else comes with the settings. */
export class DatabasesPlace extends StorePlace<DatabasesStore> {
  readonly rows: SpaceRows<DatabaseRow>;

  constructor(runtime: AppRuntime) {
    super();
    this.rows = new SpaceRows(runtime, selectDatabases);
  }

  override close() {
    super.close();
    this.rows.close();
  }

  /** Deleted ones too. */
  get databaseNameMap(): ReadonlyMap<string, string> {
    return this.rows.names;
  }
}
