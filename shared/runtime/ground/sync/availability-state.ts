/*
 * Holds the state of one query, from which both flags are computed, so an empty answer differs
 * from none yet.
 */
import { action, computed, observable } from "mobx";

export type LocalAvailability = "pending" | "empty" | "available";

/** Whether a local query has answered yet, and whether with rows. */
export class AvailabilityState {
  @observable accessor state: LocalAvailability = "pending";

  @computed get settled(): boolean {
    return this.state !== "pending";
  }

  @computed get available(): boolean {
    return this.state === "available";
  }

  @action reset() {
    this.state = "pending";
  }

  /**
   * With no rows it becomes "empty": settled, but not available.
   */
  @action settle(rows: readonly unknown[]): LocalAvailability {
    this.state = rows.length > 0 ? "available" : "empty";
    return this.state;
  }
}
