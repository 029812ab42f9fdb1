import { AppRuntime } from "./app-runtime.ts";
import { AuthPlaceholder } from "./placeholders.ts";
import type { RuntimeOptions } from "./runtime-options.ts";
import type { StoreFactories } from "./runtime-stores.ts";
import type { RuntimeStorage } from "./storage/runtime-storage.ts";

export function memoryStorage(entries = new Map<string, string>()): RuntimeStorage {
  return {
    get: (key) => entries.get(key) ?? null,
    set: (key, value) => void entries.set(key, value),
    remove: (key) => void entries.delete(key),
    clear: () => entries.clear(),
  };
}

/** A runtime without a page, for tests of its stores; each test names what it replaces. */
export function testRuntime(
  stores: Partial<StoreFactories> = {},
  options: Partial<RuntimeOptions> = {},
): AppRuntime {
  return new AppRuntime(
    {
      auth: new AuthPlaceholder(),
      storage: memoryStorage(),
      env: "local",
      apiUrl: "https://api.test",
      ...options,
    },
    stores,
  );
}
