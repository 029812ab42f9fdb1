/*
 * Serves a tree of browsers from the panel's grouped rows, each level looked up by the id of the
 * one above it. A subclass says which profiles are in the tree and may correct a level. What is
 * derived from tabs passes through narrowed, which compares the new answer with the last. How many
 * tabs a window shows is kept by the panel's view, not here.
 */
import { t } from "@lingui/core/macro";
import { compareShallow } from "mobx";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { BrowserProfileRow, BrowserTabRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import type { BrowserSessionRow, BrowserWindowRow } from "../panel/panel-rows.ts";
import { BrowserMenus } from "./browser-menus.ts";

/** Profiles with their sessions, windows and tabs. Who reads one of its lists or texts hears only of changes in that. */
export abstract class ListedBrowsers {
  readonly menus: BrowserMenus;

  constructor(readonly panel: ComputerPanel) {
    this.menus = new BrowserMenus(panel);
  }

  abstract get profiles(): readonly BrowserProfileRow[];

  sessionsOf({ id }: BrowserProfileRow): readonly BrowserSessionRow[] {
    return this.panel.rows.browserSessionsByProfile.of(id);
  }

  windowsOf({ id }: BrowserSessionRow): readonly BrowserWindowRow[] {
    return this.panel.rows.windowsBySession.of(id);
  }

  hasTabs({ id }: BrowserSessionRow): boolean {
    return narrowed(() => this.panel.rows.tabsBySession.of(id).length > 0);
  }

  tabCount(window: BrowserWindowRow): number {
    return narrowed(() => this.tabsOf(window).length);
  }

  visibleTabs(window: BrowserWindowRow): readonly BrowserTabRow[] {
    const visible = () => {
      const tabs = this.tabsOf(window);
      return tabs.slice(0, this.panel.view.visibleBrowserTabCount(window.id, tabs.length));
    };
    // The slice is a new array at each computation, so it is compared item by item. By identity
    // alone, a change to a hidden tab would wake the reader too.
    return narrowed(visible, compareShallow);
  }

  /** The title of the tab in front. */
  windowTitle(window: BrowserWindowRow): string {
    return narrowed(() => {
      const tabs = this.tabsOf(window);
      // Where no tab is marked active, the first by index stands in; a window without tabs has
      // neither.
      const front = tabs.find(({ active }) => active) ?? tabs[0];
      return front ? browserTabLabel(front) : t`no tabs`;
    });
  }

  showMoreTabs(window: BrowserWindowRow) {
    this.panel.view.showMoreBrowserTabs(window.id, this.tabCount(window));
  }

  /** As they stand in the window. */
  private tabsOf({ id, session_id }: BrowserWindowRow): readonly BrowserTabRow[] {
    // Tabs are grouped by session, so those of other windows are filtered out first. The filter
    // also makes a new array, without which the sort would reorder the shared rows in place. A tab
    // without an index counts as 0.
    return this.panel.rows.tabsBySession
      .of(session_id)
      .filter(({ window_id }) => window_id === id)
      .sort((a, b) => (a.index ?? 0) - (b.index ?? 0));
  }
}

export function browserTabLabel({ title, url }: BrowserTabRow): string {
  // An empty title falls through to the address just as a missing one does.
  return title || url || t`Untitled tab`;
}
