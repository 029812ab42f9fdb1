/*
 * Presents a connector catalogue with nothing in it. The three lists are constant and empty, so
 * the search query is stored and observable but filters nothing, and running an item's primary
 * action only calls `sayNotThereYet`.
 */
import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export interface ConnectorItem {
  id: string;
  name: string;
  description: string;
  providerKey?: string;
  installed: boolean;
  /** What its button does; "coming_soon" for one that cannot be connected yet. */
  action: string;
}

/** A catalogue without connectors. */
export class ConnectionsPlaceholder extends EmptyModule {
  @observable accessor searchQuery = "";
  readonly visibleItems: readonly ConnectorItem[] = [];
  readonly installedItems: readonly ConnectorItem[] = [];
  readonly recommendedItems: readonly ConnectorItem[] = [];

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /**
   * Writes inside an action, as MobX expects for observable state.
   */
  @action setSearchQuery(query: string) {
    this.searchQuery = query;
  }

  runPrimaryAction(_catalogId: string) {
    sayNotThereYet(this.runtime);
  }
}
