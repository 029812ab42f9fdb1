import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { formatList } from "../../../locale/lists.ts";
import type { PaletteResultType, PaletteRowView } from "../../../types/palette.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import {
  formatShortcutDisplay,
  shortcutDisplayTokens,
} from "../../ground/shortcuts/shortcut-display.ts";
import { searchOf } from "../search/search-store.ts";
import { matchesWordsInOrder, pickerOptionMatches } from "../search/search-text.ts";
import type { ActionsStore } from "./actions-store.ts";
import { browserSwitches } from "./browser-switches.ts";
import { askDevice, devicePaletteActions } from "./device-actions.ts";
import { contentResults, poolResults } from "./found-results.ts";
import type { PaletteAction, PalettePicker, PaletteResult } from "./palette-records.ts";
import { PaletteSearch } from "./palette-search.ts";
import { tabPaletteActions } from "./tab-actions.ts";

const maxPages = 5;

/** What the palette lists for its mode and its query, and what choosing a row does. */
export class PaletteList {
  private readonly palette: ActionsStore;
  private readonly pools: PaletteSearch;

  constructor(private readonly runtime: AppRuntime) {
    this.palette = runtime.actions;
    this.pools = new PaletteSearch(runtime);
  }

  @computed get results(): PaletteResult[] {
    const { picker, mode, hasQuery } = this.palette;
    if (picker) return this.pickerResults(picker);
    const { files, skills, threads, olderThreads } = this.found;
    if (mode === "files") return hasQuery ? [...files, ...this.contentResults] : [];
    return [
      ...this.commandResults,
      ...this.agentResults,
      ...files,
      ...skills,
      ...threads,
      ...this.pageResults,
      // They come late, and must move no row under a choice.
      ...olderThreads,
    ];
  }

  /** Knows nothing of the selection, so moving that leaves every row the same object. */
  @computed get rows(): PaletteRowView[] {
    return this.results.map(({ onSelect, keepSheetOpen, shortcut, ...row }, index, results) => {
      const startsSection = !this.palette.picker && row.type !== results[index - 1]?.type;
      return {
        ...row,
        ...(startsSection && { sectionLabel: this.sectionLabel(row.type) }),
        ...(shortcut && {
          shortcut: formatShortcutDisplay(shortcut),
          shortcutKeys: shortcutDisplayTokens(shortcut),
        }),
      };
    });
  }

  get contentSearchStatus(): string | null {
    const { searching, error, unsearched } = searchOf(this.runtime);
    if (searching) return t`Searching inside files...`;
    if (error) return t`Couldn't search inside files.`;
    const listed = (isOffline: boolean) =>
      formatList(unsearched.filter((item) => item.isOffline === isOffline).map(({ name }) => name));
    const [offline, cut] = [listed(true), listed(false)];
    return (
      [offline && t`Offline and not searched: ${offline}.`, cut && t`Not all searched: ${cut}.`]
        .filter(Boolean)
        .join(" ") || null
    );
  }

  get emptyMessage(): string | null {
    const { searching, error } = searchOf(this.runtime);
    if (searching || error || this.results.length > 0) return null;
    const { mode, query } = this.palette;
    const q = query.trim();
    if (mode !== "files" && this.pools.findings?.olderThreads === null) return null;
    if (q) return t`No results for "${q}"`;
    return mode === "files" ? t`Type to search for files` : null;
  }

  search() {
    const { picker, mode, query, hasQuery } = this.palette;
    if (picker) return;
    if (mode === "files") searchOf(this.runtime).setQueryDebounced(query);
    if (mode === "commands" || hasQuery) this.pools.request(query);
    // Without its code, the commands for this device are missing, and no others.
    if (mode === "commands") askDevice(this.runtime).catch(() => {});
  }

  reset() {
    this.pools.reset();
    searchOf(this.runtime).clear();
  }

  /** The palette stays open when the choice has turned it into something else. */
  choose(index: number) {
    const { palette } = this;
    const { mode } = palette;
    const result = this.results[index];
    result?.onSelect();
    if (!result?.keepSheetOpen && !palette.picker && palette.mode === mode) palette.closePalette();
  }

  private pickerResults({ options }: PalettePicker): PaletteResult[] {
    const { palette } = this;
    return options.flatMap(({ keywords = [], ...look }) =>
      pickerOptionMatches(palette.query, [look.label, look.sublabel, ...keywords])
        ? { ...look, type: "action", onSelect: () => palette.pick(look.id) }
        : [],
    );
  }

  /** The active tab's commands, the pins of its pane, and the global commands. */
  private get commandResults(): PaletteResult[] {
    const { commands, query } = this.palette;
    const wanted = foldLetters(query.trim());
    const matches = (text: string) => foldLetters(text).includes(wanted);
    const listed = (type: PaletteResultType, actions: readonly PaletteAction[]) =>
      actions
        .filter((action) => !action.shortcutOnly && action.canExecute?.() !== false)
        .filter(({ label, keywords }) => matches(label) || keywords.some(matches))
        .map(({ id, label, sublabel, shortcut, iconName, onSelect }) => {
          return { id, type, label, sublabel, shortcut, iconName, onSelect };
        });
    const { scopeActions = [], staticActions = [] } = commands ?? {};
    const shown = staticActions.filter(({ showInPalette = true }) => showInPalette);
    return [
      ...listed("context", [...scopeActions, ...tabPaletteActions(this.runtime)]),
      ...this.pinnedResults.filter(({ label }) => matches(label)),
      ...listed("action", [
        ...shown,
        ...browserSwitches(this.runtime),
        ...devicePaletteActions(this.runtime),
      ]),
    ];
  }

  private get pinnedResults(): PaletteResult[] {
    const { tabs } = this.runtime.panes.activePane;
    return tabs.pinnedItems.map((pin) => ({
      id: `pin:${pin.id}`,
      type: "pinned",
      label: pin.title || t`Untitled`,
      tabIcon: tabs.getStoreForPin(pin)?.tabIcon ?? tabIconForConfig(pin.config),
      onSelect: () => tabs.activatePin(pin.id),
    }));
  }

  private get agentResults(): PaletteResult[] {
    const { agents } = this.runtime;
    const { hasQuery, query } = this.palette;
    if (!hasQuery) return [];
    return agents.agents
      .filter(({ enabled, deletedAt }) => enabled && !deletedAt)
      .filter(({ name, description }) => matchesWordsInOrder(`${name} ${description}`, query))
      .map(({ id, name, description, avatarUrl, avatarConfig }) => ({
        id: `agent:${id}`,
        type: "agent",
        label: name,
        sublabel: description || undefined,
        tabIcon: { kind: "agent", name, avatarUrl, avatarConfig },
        onSelect: () => agents.openProfile(id),
      }));
  }

  private get pageResults(): PaletteResult[] {
    const { recents } = this.runtime;
    const { query } = this.palette;
    return recents.sites
      .filter(({ id, title }) => matchesWordsInOrder(`${title} ${id}`, query))
      .slice(0, maxPages)
      .map((site) => ({
        id: `page:${site.id}`,
        type: "page",
        label: site.title,
        sublabel: site.subtitle === site.title ? undefined : site.subtitle,
        tabIcon: { kind: "favicon", url: site.id, faviconUrl: site.faviconUrl ?? undefined },
        onSelect: () => void recents.open(site),
      }));
  }

  /** Until the search has caught up, Enter must not open what only an earlier query has found. */
  private get found() {
    const { findings } = this.pools;
    const { query } = this.palette;
    if (!findings) return { files: [], skills: [], threads: [], olderThreads: [] };
    const { files, skills, threads, olderThreads } = poolResults(this.runtime, findings);
    const holds = ({ label, sublabel = "" }: PaletteResult) =>
      findings.query === query || matchesWordsInOrder(`${sublabel} ${label}`, query);
    return {
      files: files.filter(holds),
      skills: skills.filter(holds),
      threads: threads.filter(holds),
      olderThreads: olderThreads.filter(holds),
    };
  }

  /** Kept while the user types on: there may be 500 of them. */
  @computed private get contentResults(): PaletteResult[] {
    return contentResults(this.runtime);
  }

  private sectionLabel(type: PaletteResultType): string {
    switch (type) {
      case "context": {
        const tab = this.runtime.panes.activePane.shownTab;
        return tab?.displayTitle.trim() || tab?.tabSubtitle?.trim() || t`Current view`;
      }
      case "pinned":
        return t`Pinned`;
      case "action":
        return t`Global`;
      case "agent":
        return t`Agents`;
      case "file":
        return t`Drive`;
      case "content":
        return t`Inside files`;
      case "skill":
        return t`Skills`;
      case "thread":
        return this.palette.hasQuery ? t`Threads` : t`Recent threads`;
      case "page":
        return this.palette.hasQuery ? t`Pages` : t`Recent pages`;
    }
  }
}
