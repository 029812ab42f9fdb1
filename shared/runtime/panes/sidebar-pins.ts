/*
 * Keeps the list of pinned threads, with one pin at most for each thread id. Each change puts a
 * new array in place, because only the reference is observed and a change inside the array would
 * go unnoticed.
 */
import { action, observableRef } from "mobx";
import type { ThreadTabConfig } from "../../types/tab-config.ts";

export interface SidebarPin {
  id: string;
  config: ThreadTabConfig;
  label: string;
}

/** The threads that are pinned in the sidebar. So far they are kept in memory only. */
export class SidebarPins {
  @observableRef accessor pinnedItems: readonly SidebarPin[] = [];

  isThreadPromoted(threadId: string): boolean {
    return this.pinnedItems.some(({ config }) => config.threadId === threadId);
  }

  isConfigPinned(config: ThreadTabConfig): boolean {
    return this.isThreadPromoted(config.threadId);
  }

  @action pinConfig(config: ThreadTabConfig, label: string) {
    // Pinning a thread again keeps the first pin with its id and label.
    if (this.isConfigPinned(config)) return;
    this.pinnedItems = [...this.pinnedItems, { id: crypto.randomUUID(), config, label }];
  }

  @action togglePinConfig(config: ThreadTabConfig, label: string) {
    if (!this.isConfigPinned(config)) return this.pinConfig(config, label);
    // Compares thread ids, so another config of the same thread removes the pin as well.
    this.pinnedItems = this.pinnedItems.filter((pin) => pin.config.threadId !== config.threadId);
  }

  @action clear() {
    this.pinnedItems = [];
  }
}
