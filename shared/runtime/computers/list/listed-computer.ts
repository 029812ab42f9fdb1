import { compareStructural, computed } from "mobx";
import type { ComputerInfo } from "../../../tools/tool-call-badge.ts";
import type { ComputerDisplayState } from "../computer-states.ts";
import type { ComputerRow, ComputerSettingsStore } from "./computer-settings-store.ts";

/**
 * A machine of the open space, and the same object for as long as it is one. Whoever reads one of its values hears
 * only of changes of that value.
 */
export class ListedComputer {
  constructor(
    readonly id: string,
    private readonly store: ComputerSettingsStore,
  ) {}

  /** Undefined once it has left the space. */
  @computed get computer(): ComputerRow | undefined {
    return this.store.rowsById.get(this.id);
  }

  /** Its name and kind, which hardly ever change; its row does so with each news of it. */
  @computed({ equals: compareStructural }) get info(): ComputerInfo | undefined {
    return this.store.computerMap.get(this.id);
  }

  @computed get displayState(): ComputerDisplayState {
    return this.store.displayState(this.id);
  }

  get isOnline(): boolean {
    return this.displayState === "online";
  }

  @computed get isCurrentDevice(): boolean {
    return this.store.isCurrentDevice(this.id);
  }
}
