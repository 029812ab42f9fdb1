/*
 * Holds the search text and the chosen row while the user picks a place for a new terminal. The
 * list is derived from the offered computers, the drive's rows and the recent places of the open
 * space, then filtered by the query, so it can change without any call here.
 */
import { action, computed, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DesktopTerminalStore } from "./desktop-terminal-store.ts";
import { filterLocations, type TerminalLocation, terminalLocations } from "./terminal-locations.ts";

/** Where a new terminal is to open, as the user looks for it. */
export class LocationPicker {
  @observable accessor query = "";
  @observable private accessor index = 0;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: DesktopTerminalStore,
  ) {}

  @computed get filtered(): readonly TerminalLocation[] {
    return filterLocations(this.locations, this.query);
  }

  get selectedIndex(): number {
    // Clamped again on reading, as the list may have shrunk since: index 5 in three rows gives 2.
    // An empty list gives 0, and `selected` is then undefined.
    return Math.max(0, Math.min(this.index, this.filtered.length - 1));
  }

  get selected(): TerminalLocation | undefined {
    return this.filtered[this.selectedIndex];
  }

  @action setQuery(query: string) {
    this.query = query;
    this.index = 0;
  }

  @action select(index: number) {
    this.index = Math.max(0, Math.min(index, this.filtered.length - 1));
  }

  @computed private get locations(): readonly TerminalLocation[] {
    const { drive, space } = this.runtime;
    return terminalLocations(
      this.store.computers,
      drive.data.activeRawRows,
      this.store.recent.keysOf(space.currentSpaceId),
    );
  }
}
