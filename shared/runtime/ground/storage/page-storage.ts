import { attempt } from "../../../attempt.ts";
import type { RuntimeStorage } from "./runtime-storage.ts";

/** The page's local storage, shared by all windows. */
export const safeLocalStorage = guarded(() => localStorage);

/** Lasts as long as the browser tab. */
export const safeSessionStorage = guarded(() => sessionStorage);

/** A browser can disable, deny or fill up its storage; even naming it may throw. */
function guarded(storage: () => Storage): RuntimeStorage {
  return {
    get: (key) => attempt(() => storage().getItem(key)) ?? null,
    set: (key, value) =>
      attempt(() => {
        // Reading stays in the page; every write is a message to the browser, even one that changes nothing.
        if (storage().getItem(key) !== value) storage().setItem(key, value);
      }),
    remove: (key) => attempt(() => storage().removeItem(key)),
    clear: () => attempt(() => storage().clear()),
    keys: () => attempt(() => Object.keys(storage())) ?? [],
  };
}
