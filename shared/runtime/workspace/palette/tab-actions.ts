import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { canDiscussTab } from "../tabs/switcher/tabs-service.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/** What can be done with the active tab, whatever its type. */
export function tabPaletteActions(runtime: AppRuntime): PaletteAction[] {
  const list = runtime.panes.activePane.tabs;
  const tab = list.activeTab;
  if (!tab) return [];
  return [
    {
      id: "discuss-with-ai",
      label: t`Discuss with AI`,
      iconName: "chat-circle",
      keywords: keywordsOf(t`discuss, chat, ai, tab, ask, companion`),
      canExecute: () => canDiscussTab(tab),
      onSelect: () => void runtime.tabs.discussActiveTabWithAi(),
    },
    {
      id: "pin-tab",
      label: list.isTabPinned(tab.id) ? t`Unpin tab` : t`Pin tab`,
      iconName: "bookmark-simple",
      keywords: keywordsOf(t`pin, unpin, tab, bookmark, favorite, current`),
      canExecute: () => list.canPinTab(tab.id),
      onSelect: () => list.togglePin(tab.id),
    },
    {
      id: "close-tab",
      label: t`Close tab`,
      iconName: "x",
      keywords: keywordsOf(t`close, tab, current`),
      canExecute: () => list.canCloseTab(tab.id),
      onSelect: () => list.closeTab(tab.id),
    },
  ];
}
