/*
 * Holds the gallery samples of the panels that belong to the window, such as menus, the palette,
 * the find bar, tab panels and toasts. Each entry joins a frame, which says how the panel is
 * placed and sized, with named states that hold the props of its content. Larger props start from
 * the constants above the table, and the tab switcher's are computed for a given number of tabs.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { SelectOptionList } from "../../components/select/select-option-list.tsx";
import type { TabSwitcher } from "../../overlay/browser/tab-switcher.tsx";
import type { BrowserMenu } from "../../overlay/browser-menu.tsx";
import type { FindBar } from "../../overlay/find-bar.tsx";
import type { CommandPalette } from "../../overlay/palette/command-palette.tsx";
import type { ShortcutPanel } from "../../overlay/palette/shortcut-panel.tsx";
import type { SplitResizeHandle } from "../../overlay/split-resize-handle.tsx";
import type { TabHoverCard } from "../../overlay/tab-hover-card.tsx";
import type { ToastHost } from "../../overlay/toasts/toast-host.tsx";
import { samplePicture } from "../sample-picture.ts";
import { panelSample } from "./panel-sample.ts";

/**
 * The resting state, on match 2 of 7. The searching state clears the label and turns navigation
 * off along with setting its flag, since the three have to agree.
 */
const find = {
  opening: 1,
  query: "loom",
  matchLabel: "2/7",
  searching: false,
  canNavigate: true,
  extraActions: [],
};

/**
 * Everything but the results, which each state adds itself. With no match, selectedIndex stays 0
 * although the list is empty, so the content has to cope with an index that points at nothing.
 */
const palette = {
  query: "",
  selectedIndex: 0,
  isPicker: false,
  pickerTitle: null,
  placeholder: "Search",
  contentSearchStatus: null,
  emptyMessage: null,
};

/**
 * The three cover a tab with a picture and two without, each with another kind of icon. "as const"
 * keeps the kinds as literals and makes this a tuple, whose first item is known to exist.
 */
const switcherItems = [
  { title: "Timetables", snapshotUri: samplePicture, tabIcon: { kind: "brand" } },
  {
    title: "Plan a journey to the north",
    snapshotUri: null,
    tabIcon: { kind: "thread-chat", isStreaming: true, isUnread: false },
  },
  { title: "History", snapshotUri: null, tabIcon: { kind: "static", icon: "history" } },
] as const;

/**
 * Repeats the three items until there are enough: with 12 tabs, each appears four times, and index
 * 4 shows item 1 again. The ids run on from tab-0 to tab-11, so they stay unique where titles
 * don't. The count must be at least 2, or focusedTabId names a tab that isn't there. The remainder
 * is always a valid index; the fallback only satisfies the type checker.
 */
const switcherTabs = (count: number) => ({
  items: Array.from({ length: count }, (_, index) => ({
    ...(switcherItems[index % switcherItems.length] ?? switcherItems[0]),
    tabId: `tab-${index}`,
    focused: index === 1,
  })),
  focusedTabId: "tab-1",
  releaseKeys: ["control"],
});

/**
 * Some props depend on each other or on the frame. The selected value "March" has to equal the
 * value of an option, and targetCenterX is half of windowWidth, which in turn equals the width of
 * the hover card's frame.
 */
export const windowPanels = {
  [PanelContentKey.BrowserMenu]: panelSample<typeof BrowserMenu>(
    { kind: "menu" },
    {
      entries: {
        items: [
          { type: "label", id: "heading", label: "Folder" },
          { type: "item", id: "rename", label: "Rename", shortcut: "F2" },
          { type: "separator", id: "line" },
          { type: "item", id: "delete", label: "Delete", destructive: true },
        ],
      },
    },
  ),
  [PanelContentKey.CommandPalette]: panelSample<typeof CommandPalette>(
    { kind: "modal", maxWidth: 560, stageHeight: 440 },
    {
      commands: {
        ...palette,
        results: [
          { id: "new", type: "action", label: "New chat", sectionLabel: "Commands" },
          { id: "theme", type: "action", label: "Light theme", shortcutKeys: ["Ctrl", "L"] },
        ],
      },
      "no match": { ...palette, query: "cogs", results: [], emptyMessage: "No results" },
    },
  ),
  [PanelContentKey.FindBar]: panelSample<typeof FindBar>(
    { kind: "popover", shellChrome: false },
    { match: find, searching: { ...find, matchLabel: "", searching: true, canNavigate: false } },
  ),
  [PanelContentKey.SelectPanel]: panelSample<typeof SelectOptionList>(
    { kind: "popover", align: "start", sideOffset: 4 },
    {
      options: {
        options: ["January", "February", "March"].map((label) => ({ value: label, label })),
        value: "March",
        searchPlaceholder: "Search...",
        anchorWidth: 200,
      },
    },
  ),
  [PanelContentKey.ShortcutPanel]: panelSample<typeof ShortcutPanel>(
    { kind: "modal", maxWidth: 380, placement: "top-right" },
    {
      keys: {
        shortcuts: [
          { key: "mod+k", name: "Commands" },
          { key: "f2", name: "Rename", scope: "Drive" },
        ],
        debugState: null,
      },
    },
  ),
  [PanelContentKey.SplitResizeHandle]: panelSample<typeof SplitResizeHandle>(
    { kind: "widget", x: 0, y: 0, width: 12, height: 400 },
    { "unseen strip at the left edge": {} },
  ),
  [PanelContentKey.TabHoverCard]: panelSample<typeof TabHoverCard>(
    { kind: "widget", x: 0, y: 60, width: 400, height: 260 },
    {
      tab: {
        title: "Timetables",
        subtitle: "Trains and when they leave",
        snapshotUri: samplePicture,
        isPinned: false,
        hasActions: true,
        targetCenterX: 200,
        windowWidth: 400,
      },
    },
  ),
  [PanelContentKey.TabSwitcher]: panelSample<typeof TabSwitcher>(
    { kind: "switcher", maxWidth: 656 },
    { "three tabs": switcherTabs(3), "twelve tabs": switcherTabs(12) },
  ),
  [PanelContentKey.ToastHost]: panelSample<typeof ToastHost>(
    { kind: "widget", width: 396, height: 192, focusOnOpen: false },
    {
      toasts: {
        toasts: [
          { id: "saved", type: "success", message: "The file was saved", duration: 0, actions: [] },
          {
            id: "deleted",
            type: "undo",
            message: "The folder was deleted",
            duration: 0,
            actions: [{ id: "undo", label: "Undo" }],
          },
        ],
      },
    },
  ),
};
