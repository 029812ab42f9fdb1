import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import { AccountsStore } from "./accounts-store.ts";
import { StoredRegistry } from "./stored-registry.ts";

/** The accounts of an ordinary browser: they lie in the storage that all its tabs share. */
export class WebAccounts extends AccountsStore {
  constructor(storage: RuntimeStorage, env: string, tabStorage = safeSessionStorage) {
    const registry = new StoredRegistry(storage, tabStorage, env);
    super(() => registry);
  }
}
