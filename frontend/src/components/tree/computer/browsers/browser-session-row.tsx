/*
 * Draws one browser session as a tree row and, once unfolded, its windows with their tabs. The
 * session row folds under a stored key, while a window has only a header row and its tabs follow
 * at once. The browsers object and the profile pass unchanged through each level, and every level
 * derives the line levels for the one beneath it.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import type { ListedBrowsers } from "#shared/runtime/computers/browsers/listed-browsers.ts";
import type { BrowserProfileRow } from "#shared/runtime/computers/list/computer-settings-store.ts";
import type {
  BrowserSessionRow as Session,
  BrowserWindowRow as Window,
} from "#shared/runtime/computers/panel/panel-rows.ts";
import { runtime } from "../../../../runtime.ts";
import type { TreeItem } from "../../section/tree-item.ts";
import { TreeItemRow } from "../../section/tree-item-row.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";
import { ExpandableRow, useLevelsBelow } from "./expandable-row.tsx";
import { WindowTabRows } from "./window-tab-rows.tsx";

interface RowProps {
  browsers: ListedBrowsers;
  profile: BrowserProfileRow;
  isLast: boolean;
  lineLevels: readonly boolean[];
}

export function browserSessionItem(
  browsers: ListedBrowsers,
  profile: BrowserProfileRow,
  session: Session,
): TreeItem {
  // Each session has the same label, so the sublabel speaks up only for one without tabs.
  return {
    id: session.id,
    icon: computerTreeIcon("active-dot"),
    label: t`Session`,
    sublabel: browsers.hasTabs(session) ? undefined : t`· no tabs`,
    actions: browsers.menus.session(profile, session),
  };
}

export const BrowserSessionRow = observer(function BrowserSessionRow({
  session,
  isLast,
  lineLevels,
  ...shared
}: RowProps & { session: Session }) {
  // Kept together as shared, so that both can be spread on to the windows and from there to the
  // tab rows.
  const { browsers, profile } = shared;
  const windows = browsers.windowsOf(session);
  const item = browserSessionItem(browsers, profile, session);
  const place = { item, isLast, lineLevelsPrefix: lineLevels };
  // Called before the early return, so the hook order holds when a session gains its first window
  // or loses its last.
  const below = useLevelsBelow(lineLevels, isLast);

  if (windows.length === 0) return <TreeItemRow {...place} />;
  // Built from the session id, so sessions of one profile fold independently.
  const expansionKey = `browser-session:${session.id}`;
  // Positions count from 1: of three windows, the one at index 2 is "Window 3" and gets isLast.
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

/**
 * Within this component, window means the row of a browser window and hides the global of that
 * name.
 */
const WindowRows = observer(function WindowRows({
  window,
  position,
  isLast,
  lineLevels,
  ...shared
}: RowProps & { window: Window; position: number }) {
  const title = shared.browsers.windowTitle(window);
  const header: TreeItem = {
    id: window.id,
    icon: <GlobeIcon size={14} />,
    label: t`Window ${position}`,
    sublabel: window.focused ? t`· ${title} · focused` : `· ${title}`,
  };
  // The header's isLast also shapes the levels of its tabs. The hook call inside the JSX runs on
  // each render and must not move under a condition.
  return (
    <>
      <TreeItemRow item={header} isLast={isLast} lineLevelsPrefix={lineLevels} />
      <WindowTabRows {...shared} window={window} lineLevels={useLevelsBelow(lineLevels, isLast)} />
    </>
  );
});
