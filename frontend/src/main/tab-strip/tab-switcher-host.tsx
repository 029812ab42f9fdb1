import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { useOwnPanel } from "../../components/overlay/use-own-panel.ts";
import { runtime } from "../../runtime.ts";
import { cardsAround, widthOfCards } from "./switcher-cards.ts";

const releaseKeys = [isMacPlatform() ? "alt" : "control"];

/** Shows the cards of the tabs. Drawn for as long as keys are held that lead through them. */
export const TabSwitcherHost = observer(function TabSwitcherHost() {
  const { tabs } = runtime;
  const { focusedSwitcherTabId: focusedTabId, switcherTabs } = tabs;
  const ids = switcherTabs.map(({ id }) => id);

  // Cards that moved away below the pointer would have it choose the next one, and the next.
  const [pointedId, setPointedId] = useState<string | null>(null);
  const [middleId, setMiddleId] = useState(focusedTabId);
  if (focusedTabId !== pointedId && focusedTabId !== middleId) setMiddleId(focusedTabId);

  const shownIds = cardsAround(ids, middleId, window.innerWidth);
  const items = switcherTabs.filter(({ id }) => shownIds.includes(id)).map(describeCard);

  useEffect(() => {
    // Much may have changed there since they came into view.
    for (const { activeTab } of runtime.panes.all) {
      if (activeTab) void tabs.snapshots.capture(tabs.snapshotKeyForTab(activeTab));
    }
  }, []);

  const hasFocusedTab = focusedTabId === null || ids.includes(focusedTabId);
  useEffect(() => {
    // It has closed meanwhile. The mark goes back to where it set out.
    if (!hasFocusedTab && !tabs.setSwitcherFocusOffset(0)) tabs.closeSwitcher();
  }, [hasFocusedTab]);

  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const onKeyUp = ({ key }: KeyboardEvent) => {
      if (releaseKeys.includes(key.toLowerCase())) tabs.commitSwitcherFocus();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      tabs.cancelSwitcherFocus();
    };
    window.addEventListener("keyup", onKeyUp, options);
    window.addEventListener("keydown", onKeyDown, options);
    return () => listening.abort();
  }, []);

  const contentProps = { items, focusedTabId, releaseKeys };
  const maxWidth = widthOfCards(items.length);
  useOwnPanel({
    open: true,
    kind: "switcher",
    describe: (id) => ({
      id,
      kind: "switcher",
      contentKey: PanelContentKey.TabSwitcher,
      contentProps,
      maxWidth,
    }),
    liveFields: { contentProps, maxWidth },
    onAction({ type, tabId }) {
      if (type === "hover") {
        setPointedId(String(tabId));
        return tabs.setFocusedSwitcherTab(String(tabId));
      }
      if (type === "select") tabs.activateTab(String(tabId));
      tabs.closeSwitcher();
    },
    onClose: () => tabs.closeSwitcher(),
  });
  return null;
});

function describeCard(tab: OpenTab) {
  const { tabs } = runtime;
  const tabIcon: TabIcon = "largeTabIcon" in tab ? tab.largeTabIcon : tab.tabIcon;
  return {
    tabId: tab.id,
    title: tab.displayTitle,
    snapshotUri: tabs.snapshots.get(tabs.snapshotKeyForTab(tab))?.uri ?? null,
    focused: tab.id === tabs.focusedSwitcherTabId,
    // What is observed can't go to the page of the panels.
    tabIcon: JSON.parse(JSON.stringify(tabIcon)),
  };
}
