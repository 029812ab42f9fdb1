/*
 * Ties a tab's own find store to the overlay that the runtime shares among tabs. `openFind` and
 * `closeFind` go through the overlay, which opens or closes the store and shows or hides the
 * panel. The start command stays off until `setFindAdapter` has brought a driver and the tab is
 * the active one of its pane.
 */
import type { PanelRect } from "../../../types/overlay.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { PaletteAction } from "../palette/palette-records.ts";
import { FindBarStore, type FindDriver } from "./find-bar-store.ts";
import { findCommands } from "./find-commands.ts";

/** A tab with a find bar, whose view brings what searches. */
export abstract class SearchableTab {
  readonly find = new FindBarStore();
  /** Set by the view: where the bar goes when a command opens it. */
  measureFindAnchor?: () => PanelRect | undefined;

  constructor(
    readonly id: string,
    readonly runtime: AppRuntime,
  ) {}

  setFindAdapter(driver: FindDriver | null) {
    this.find.setDriver(driver);
  }

  openFind(anchor = this.measureFindAnchor?.()) {
    this.runtime.findOverlay.openBar(this, anchor);
  }

  closeFind() {
    this.runtime.findOverlay.closeBar(this);
  }

  repositionFind(anchor: PanelRect) {
    const { findOverlay } = this.runtime;
    // The overlay is shared, so a tab whose bar is open but not shown must not move the bar of
    // another.
    if (this.find.open && findOverlay.activeTarget === this) findOverlay.reposition(anchor);
  }

  protected findCommands(idPrefix: string, startLabel: string, startKey?: string): PaletteAction[] {
    return findCommands({
      startKey,
      idPrefix,
      startLabel,
      find: this.find,
      canStart: () => this.find.hasDriver && this.runtime.panes.isActivePaneTab(this.id),
      onStart: () => this.openFind(),
      onEnd: () => this.closeFind(),
    });
  }
}
