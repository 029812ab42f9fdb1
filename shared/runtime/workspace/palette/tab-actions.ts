import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import { canDiscussTab } from "../tabs/switcher/tabs-service.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/** What can be done with the active tab, whatever its type. */
export function tabPaletteActions(runtime: AppRuntime): PaletteAction[] {
  const { shownTab: tab, tabs: list } = runtime.panes.activePane;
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
      ...pinningOf(runtime, tab),
      iconName: "bookmark-simple",
      keywords: keywordsOf(t`pin, unpin, tab, bookmark, favorite, current`),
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

/** The chat column has no strip, so its threads are pinned in the sidebar. */
function pinningOf({ panes, thread }: AppRuntime, tab: OpenTab) {
  if (panes.activePane === panes.chat && tab.type === "thread") {
    const { threadId, title } = tab;
    const isPinned = thread.isThreadPinned(threadId, title);
    return {
      label: isPinned ? t`Unpin from sidebar` : t`Pin to sidebar`,
      onSelect: () => thread.togglePinThread(threadId, title),
    };
  }
  const { tabs } = panes.activePane;
  return {
    label: tabs.isTabPinned(tab.id) ? t`Unpin tab` : t`Pin tab`,
    onSelect: () => tabs.togglePin(tab.id),
  };
}
