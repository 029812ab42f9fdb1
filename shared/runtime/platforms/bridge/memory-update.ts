import type { UpdateBridge, UpdateStatusEvent } from "../../../types/updates.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `update`. */
export class MemoryUpdate implements UpdateBridge {
  readonly status = new Listeners<UpdateStatusEvent>();
  readonly onStatus = this.status.add;
  /** What a check comes to: the event that it sends, a failure, or silence. */
  outcome: UpdateStatusEvent | Error | null = null;
  installs = 0;

  async checkNow() {
    if (this.outcome instanceof Error) throw this.outcome;
    if (this.outcome) this.status.send(this.outcome);
  }

  installNow() {
    this.installs++;
  }
}
