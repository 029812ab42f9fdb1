import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import {
  browserTabLabel,
  type ComputerBrowsers,
} from "#shared/runtime/computers/browsers/computer-browsers.ts";
import type {
  BrowserProfileRow,
  BrowserTabRow as Tab,
} from "#shared/runtime/computers/list/computer-settings-store.ts";
import type {
  BrowserSessionRow as Session,
  BrowserWindowRow as Window,
} from "#shared/runtime/computers/panel/panel-rows.ts";
import { runtime } from "../../../../runtime.ts";
import type { TreeItem } from "../../section/tree-item.ts";
import { TreeItemRow } from "../../section/tree-item-row.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";
import { ExpandableRow, useLevelsBelow } from "./expandable-row.tsx";

interface RowProps {
  browsers: ComputerBrowsers;
  profile: BrowserProfileRow;
  isLast: boolean;
  lineLevels: readonly boolean[];
}

export const BrowserSessionRow = observer(function BrowserSessionRow({
  session,
  isLast,
  lineLevels,
  ...shared
}: RowProps & { session: Session }) {
  const { browsers, profile } = shared;
  const windows = browsers.windowsOf(session);
  const item: TreeItem = {
    id: session.id,
    icon: computerTreeIcon("active-dot"),
    label: t`Session`,
    sublabel: browsers.hasTabs(session) ? undefined : t`· no tabs`,
    actions: browsers.menus.session(profile, session),
  };
  const place = { item, isLast, lineLevelsPrefix: lineLevels };
  const below = useLevelsBelow(lineLevels, isLast);

  if (windows.length === 0) return <TreeItemRow {...place} />;
  const expansionKey = `browser-session:${session.id}`;
  return (
    <>
      <ExpandableRow {...place} expansionKey={expansionKey} />
      {runtime.computerSettings.isTreeExpanded(expansionKey, false) &&
        windows.map((window, index) => (
          <WindowRows
            key={window.id}
            {...shared}
            window={window}
            position={index + 1}
            isLast={index === windows.length - 1}
            lineLevels={below}
          />
        ))}
    </>
  );
});

/** The header of a window, and as many of its tabs as the user wants to see. */
const WindowRows = observer(function WindowRows({
  window,
  position,
  isLast,
  lineLevels,
  ...shared
}: RowProps & { window: Window; position: number }) {
  const { browsers } = shared;
  const tabs = browsers.visibleTabs(window);
  const hiddenCount = browsers.tabCount(window) - tabs.length;
  const below = useLevelsBelow(lineLevels, isLast);
  const title = browsers.windowTitle(window);
  const header: TreeItem = {
    id: window.id,
    icon: <GlobeIcon size={14} />,
    label: t`Window ${position}`,
    sublabel: window.focused ? t`· ${title} · focused` : `· ${title}`,
  };
  const nextCount = Math.min(10, hiddenCount);
  const showMore: TreeItem = {
    id: "more",
    icon: computerTreeIcon("plus"),
    label: t`Show ${nextCount} more`,
    sublabel: t`· ${hiddenCount} hidden`,
    onClick: () => browsers.showMoreTabs(window),
  };
  return (
    <>
      <TreeItemRow item={header} isLast={isLast} lineLevelsPrefix={lineLevels} />
      {tabs.map((tab, index) => (
        <TabRow
          key={tab.id}
          {...shared}
          tab={tab}
          isLast={hiddenCount === 0 && index === tabs.length - 1}
          lineLevels={below}
        />
      ))}
      {hiddenCount > 0 && <TreeItemRow item={showMore} isLast lineLevelsPrefix={below} />}
    </>
  );
});

const TabRow = observer(function TabRow({
  browsers,
  profile,
  tab,
  isLast,
  lineLevels,
}: RowProps & { tab: Tab }) {
  const item: TreeItem = {
    id: tab.id,
    icon: computerTreeIcon("browser"),
    label: browserTabLabel(tab),
    tooltip: tab.url ?? undefined,
    actions: browsers.menus.tab(profile, tab),
  };
  return <TreeItemRow item={item} isLast={isLast} lineLevelsPrefix={lineLevels} />;
});
