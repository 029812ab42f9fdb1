import type { AppRuntime } from "../../app-runtime.ts";
import { memoryStorage } from "../../testing.ts";
import type { RuntimeStorage } from "../storage/runtime-storage.ts";

interface Write {
  by: object;
  key: string;
  value: string | null;
  /** It has not gone into the storage. */
  isUntold?: boolean;
}

/** The local storage of one browser, whose windows hear of each other's writes only when they are told. */
export function storageOfWindows() {
  const writes: Write[] = [];
  const tellers: (() => void)[] = [];

  const openWindow = <Page extends { runtime: AppRuntime }>(
    start: (baseStorage: RuntimeStorage) => Page,
  ): Page => {
    const cache = memoryStorage();
    const note = (key: string, value: string | null) => writes.push({ by: cache, key, value });
    const page = start({
      ...cache,
      set(key: string, value: string) {
        cache.set(key, value);
        note(key, value);
      },
      remove(key: string) {
        cache.remove(key);
        note(key, null);
      },
    });
    const { unsent } = page.runtime;
    unsent.untold.add(({ key, state }) => {
      writes.push({ by: cache, key, value: state, isUntold: true });
    });
    let told = 0;
    tellers.push(() => {
      for (; told < writes.length; told++) {
        const { by, key, value, isUntold } = writes[told] as Write;
        if (by === cache) continue;
        if (isUntold && value !== null) {
          unsent.followUntold({ key, state: value });
          continue;
        }
        // As in a browser: a window's own later write stands until the others have it.
        const isOverwritten = writes
          .slice(told)
          .some((next) => next.by === cache && next.key === key && !next.isUntold);
        if (!isOverwritten && value === null) cache.remove(key);
        else if (!isOverwritten && value !== null) cache.set(key, value);
        unsent.followStorage(key, value);
      }
    });
    return page;
  };

  const tellAll = () => {
    // What one of them answers to the news is news to the others.
    for (let round = 0; round < 5; round++) for (const tell of tellers) tell();
  };
  return { openWindow, tellAll };
}
