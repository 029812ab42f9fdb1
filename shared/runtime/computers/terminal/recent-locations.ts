/*
 * Remembers up to eight places for each space, the latest first. `add` writes to the observable
 * map and the storage together; `keysOf` prefers the map and reads the storage for a space to
 * which nothing has been added yet.
 */
import { action, observable } from "mobx";
import { attempt } from "../../../attempt.ts";
import { listOf } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";

const maxKeys = 8;

/** The places in which the user has opened terminals, for each space. */
export class RecentLocations {
  private readonly known = observable.map<string, readonly string[]>({}, { deep: false });

  constructor(private readonly runtime: AppRuntime) {}

  keysOf(spaceId: string | null): readonly string[] {
    if (!spaceId) return [];
    return this.known.get(spaceId) ?? this.read(spaceId);
  }

  @action add(spaceId: string | null, key: string) {
    if (!spaceId) return;
    // A known key moves to the front instead of appearing twice: "b" added to ["a", "b"] gives
    // ["b", "a"].
    const others = this.keysOf(spaceId).filter((known) => known !== key);
    const keys = [key, ...others].slice(0, maxKeys);
    // The map is not deep, so the list must be replaced as a whole for observers to notice.
    this.known.set(spaceId, keys);
    this.runtime.storage.set(storageKey(spaceId), JSON.stringify(keys));
  }

  private read(spaceId: string): readonly string[] {
    const stored = this.runtime.storage.get(storageKey(spaceId));
    const keys = listOf(attempt(() => JSON.parse(stored ?? "")));
    return keys.filter((key) => typeof key === "string");
  }
}

function storageKey(spaceId: string): string {
  return `terminal_recent_locations:${spaceId}`;
}
