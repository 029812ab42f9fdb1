/*
 * Supplies the names of a space's databases by id. One `SpaceRows` over `selectDatabases` does the
 * reading from construction until `close`, and the map comes straight from it.
 */
import { selectDatabases } from "../../sync/queries/vault.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { SpaceRows } from "../sync/space-rows.ts";

export class DatabasesPlaceholder extends EmptyModule {
  private readonly databases: SpaceRows;

  constructor(runtime: AppRuntime) {
    super();
    this.databases = new SpaceRows(runtime, selectDatabases);
  }

  override close() {
    this.databases.close();
  }

  get databaseNameMap(): ReadonlyMap<string, string> {
    return this.databases.names;
  }
}
