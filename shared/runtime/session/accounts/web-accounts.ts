import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import { AccountsStore } from "./accounts-store.ts";
import { StoredRegistry } from "./stored-registry.ts";

/** The accounts of an ordinary browser: they lie in the storage that all its tabs share. */
export class WebAccounts extends AccountsStore {
  /** @param deleteDatabase rejects while a window has it open. */
  constructor(
    storage: RuntimeStorage,
    env: string,
    private readonly deleteDatabase: (userId: string) => Promise<void>,
  ) {
    const registry = new StoredRegistry(storage, safeSessionStorage, env);
    super(() => registry);
  }

  /** Behind a log-out the page starts anew at once, and must not list the account by then. */
  override async removeAndWipe(userId: string) {
    await super.removeAndWipe(userId);
    await this.deleteDatabase(userId);
  }
}
