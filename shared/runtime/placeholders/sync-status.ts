/*
 * Passes on the connection flags of the database's sync status, read anew at each access, so
 * nothing here needs refreshing.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

export class SyncStatusPlaceholder extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get connected(): boolean {
    return this.runtime.db.syncStatus.connected;
  }

  get connecting(): boolean {
    return this.runtime.db.syncStatus.connecting;
  }
}
