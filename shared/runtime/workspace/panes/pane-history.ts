import { action, observable, observableRef } from "mobx";
import type { TabConfig } from "../../../types/tab-config.ts";
import { tabConfigsEqual } from "../tabs/config/tab-identity.ts";

export const PANE_HISTORY_LIMIT = 50;

/** What a pane has shown, for going back and forth. */
export class PaneHistory {
  /** The oldest first. */
  @observableRef accessor entries: readonly TabConfig[] = [];
  @observable accessor index = -1;

  constructor(private readonly open: (config: TabConfig) => void) {}

  get canGoBack(): boolean {
    return this.index > 0;
  }

  get canGoForward(): boolean {
    return this.index < this.entries.length - 1;
  }

  /** What `back` and `forward` show is the current entry by then, and so is not recorded again. */
  @action record(config: TabConfig) {
    const current = this.entries[this.index];
    if (current && tabConfigsEqual(current, config)) return;
    this.entries = [...this.entries.slice(0, this.index + 1), config].slice(-PANE_HISTORY_LIMIT);
    this.index = this.entries.length - 1;
  }

  back() {
    this.goTo(this.index - 1);
  }

  forward() {
    this.goTo(this.index + 1);
  }

  @action clear() {
    this.entries = [];
    this.index = -1;
  }

  @action private goTo(index: number) {
    const config = this.entries[index];
    if (!config) return;
    this.index = index;
    this.open(config);
  }
}
