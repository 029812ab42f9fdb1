/*
 * Lists the tabs of one browser window as far as `ListedBrowsers` currently shows them, then a row
 * that asks for more. The number of visible tabs lives in that object, not here, so a click on the
 * last row changes it there and the observers draw again. The same object supplies the menu of
 * each tab.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import {
  browserTabLabel,
  type ListedBrowsers,
} from "#shared/runtime/computers/browsers/listed-browsers.ts";
import type {
  BrowserProfileRow,
  BrowserTabRow as Tab,
} from "#shared/runtime/computers/list/computer-settings-store.ts";
import type { BrowserWindowRow } from "#shared/runtime/computers/panel/panel-rows.ts";
import type { TreeItem } from "../../section/tree-item.ts";
import { TreeItemRow } from "../../section/tree-item-row.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";

interface WindowTabRowsProps {
  browsers: ListedBrowsers;
  profile: BrowserProfileRow;
  window: BrowserWindowRow;
  lineLevels: readonly boolean[];
}

/** As many tabs of a window as the user wants to see. */
export const WindowTabRows = observer(function WindowTabRows({
  window,
  ...shared
}: WindowTabRowsProps) {
  const { browsers, lineLevels } = shared;
  const tabs = browsers.visibleTabs(window);
  const hiddenCount = browsers.tabCount(window) - tabs.length;
  // Affects the label alone: with 25 tabs and 12 visible, 13 are hidden and the label offers 10;
  // with 3 hidden it offers 3.
  const nextCount = Math.min(10, hiddenCount);
  const showMore: TreeItem = {
    id: "more",
    icon: computerTreeIcon("plus"),
    label: t`Show ${nextCount} more`,
    labelColor: "muted",
    sublabel: t`· ${hiddenCount} hidden`,
    onClick: () => browsers.showMoreTabs(window),
  };
  // Exactly one row closes the guide line: the last tab when nothing is hidden, otherwise the row
  // that shows more.
  return (
    <>
      {tabs.map((tab, index) => (
        <TabRow
          key={tab.id}
          {...shared}
          tab={tab}
          isLast={hiddenCount === 0 && index === tabs.length - 1}
        />
      ))}
      {hiddenCount > 0 && <TreeItemRow item={showMore} isLast lineLevelsPrefix={lineLevels} />}
    </>
  );
});

const TabRow = observer(function TabRow({
  browsers,
  profile,
  tab,
  isLast,
  lineLevels,
}: Omit<WindowTabRowsProps, "window"> & { tab: Tab; isLast: boolean }) {
  // Without `onClick`, a click on the row opens the menu of actions instead.
  const item: TreeItem = {
    id: tab.id,
    icon: computerTreeIcon("browser"),
    label: browserTabLabel(tab),
    tooltip: tab.url ?? undefined,
    actions: browsers.menus.tab(profile, tab),
  };
  return <TreeItemRow item={item} isLast={isLast} lineLevelsPrefix={lineLevels} />;
});
