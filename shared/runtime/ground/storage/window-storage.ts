import type { RuntimeStorage } from "./runtime-storage.ts";

/** Keys that begin like this belong to all windows and are never scoped. */
const GLOBAL_STORAGE_KEY_PREFIXES = [
  "resizable-",
  "last_active_session",
  "last_current_space_id",
  "bookmarks-bar-visible",
];

const windowKeyPattern = /^tovane:[^:]+:w:([^:]+):/;

function isGlobalStorageKey(key: string): boolean {
  return GLOBAL_STORAGE_KEY_PREFIXES.some((prefix) => key.startsWith(prefix));
}

export function windowPrefix(env: string, windowId: string): string {
  if (!env) throw new Error("windowPrefix requires a non-empty env");
  if (!windowId) throw new Error("windowPrefix requires a non-empty windowId");
  return `tovane:${env}:w:${windowId}:`;
}

/** The same storage, seen by one window: its keys carry the prefix, global keys do not. */
export function scopeStorageKeys(prefix: string, storage: RuntimeStorage): RuntimeStorage {
  const scoped = (key: string) => (isGlobalStorageKey(key) ? key : prefix + key);
  return {
    get: (key) => storage.get(scoped(key)),
    set: (key, value) => storage.set(scoped(key), value),
    remove: (key) => storage.remove(scoped(key)),
    clear: () => storage.clear(),
    keys: () =>
      storage.keys().flatMap((key) => {
        if (isGlobalStorageKey(key)) return key;
        return key.startsWith(prefix) ? key.slice(prefix.length) : [];
      }),
  };
}

/** Gives what one window has stored of a user to another one. Both are named by their prefixes. */
export function moveUserKeys(storage: RuntimeStorage, userId: string, from: string, to: string) {
  for (const key of storage.keys()) {
    if (!key.startsWith(from) || !key.includes(userId)) continue;
    const value = storage.get(key) ?? "";
    // A full storage has no room for both.
    storage.remove(key);
    storage.set(to + key.slice(from.length), value);
  }
}

/**
 * Removes what closed windows have left in local storage and answers how many keys that were.
 * A refusal of the storage ends the sweep; the next start goes on with it.
 */
export function cleanupWindowStorageKeys(
  liveWindowIds: ReadonlySet<string>,
  keys?: readonly string[],
  remove: (key: string) => void = (key) => localStorage.removeItem(key),
): number {
  let removed = 0;
  try {
    for (const key of keys ?? Object.keys(localStorage)) {
      const windowId = windowKeyPattern.exec(key)?.[1];
      if (!windowId || liveWindowIds.has(windowId)) continue;
      remove(key);
      removed++;
    }
  } catch {}
  return removed;
}
