/*
 * Draws a cloud profile as a tree of four levels: profile, session, window and tab. Each component
 * draws its own row and then the rows beneath it, asking the CloudBrowsers store for the children.
 * On the way down, browsers and profile are passed along unchanged, while the line levels are
 * worked out anew for each step.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import { browserControlLabel } from "#shared/runtime/computers/browsers/browser-profile.ts";
import type { CloudBrowsers } from "#shared/runtime/computers/browsers/cloud-browsers.ts";
import type { BrowserProfileRow } from "#shared/runtime/computers/list/computer-settings-store.ts";
import type {
  BrowserSessionRow,
  BrowserWindowRow,
} from "#shared/runtime/computers/panel/panel-rows.ts";
import { browserSessionItem } from "../../../components/tree/computer/browsers/browser-session-row.tsx";
import { useLevelsBelow } from "../../../components/tree/computer/browsers/expandable-row.tsx";
import { useAskingActions } from "../../../components/tree/computer/browsers/use-asking-actions.tsx";
import { WindowTabRows } from "../../../components/tree/computer/browsers/window-tab-rows.tsx";
import type { TreeItem } from "../../../components/tree/section/tree-item.ts";
import { TreeItemRow } from "../../../components/tree/section/tree-item-row.tsx";

interface RowProps {
  browsers: CloudBrowsers;
  profile: BrowserProfileRow;
  /**
   * Whether the row is the last among its siblings. Rows of its own children that follow it don't
   * count.
   */
  isLast: boolean;
}

interface LowerRowProps extends RowProps {
  /**
   * What the levels above mean for the tree lines in front of this row. It is handed down and
   * extended, not changed in place.
   */
  lineLevels: readonly boolean[];
}

/**
 * Profiles have no level above them. One constant array keeps the same identity from draw to draw.
 */
const topLevel: readonly boolean[] = [];

/** A profile and all that runs in it. Nothing of it folds: there is little beside the tabs, and of those only some show. */
export const CloudProfileRows = observer(function CloudProfileRows({
  isLast,
  ...shared
}: RowProps) {
  const { browsers, profile } = shared;
  // Some actions ask before they act. Their question comes back as an element of its own and has
  // to be drawn beside the row, or it would not appear.
  const { actions, question } = useAskingActions(browsers.menus.profile(profile));
  // The sessions get these levels, not the profile row itself, which stands at the top and takes
  // no prefix.
  const lineLevels = useLevelsBelow(topLevel, isLast);
  const sessions = browsers.sessionsOf(profile);
  // Without a control label the second text is left out altogether, so no lone dot remains.
  const control = browserControlLabel(profile);
  const item: TreeItem = {
    id: profile.id,
    icon: <GlobeIcon size={14} />,
    label: profile.name,
    sublabel: control ? `· ${control}` : undefined,
    actions,
  };
  return (
    <>
      <TreeItemRow item={item} isLast={isLast} />
      {question}
      {sessions.map((session, index) => (
        <SessionRows
          key={session.id}
          {...shared}
          session={session}
          isLast={index === sessions.length - 1}
          lineLevels={lineLevels}
        />
      ))}
    </>
  );
});

const SessionRows = observer(function SessionRows({
  session,
  isLast,
  lineLevels,
  ...shared
}: LowerRowProps & { session: BrowserSessionRow }) {
  const { browsers, profile } = shared;
  const item = browserSessionItem(browsers, profile, session);
  // The session's own row uses the levels it was given; its windows use these, one step deeper.
  // Mixing up the two would put the lines at the wrong depth.
  const below = useLevelsBelow(lineLevels, isLast);
  const windows = browsers.windowsOf(session);
  return (
    <>
      <TreeItemRow item={item} isLast={isLast} lineLevelsPrefix={lineLevels} />
      {windows.map((window, index) => (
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

const WindowRows = observer(function WindowRows({
  window,
  position,
  isLast,
  lineLevels,
  ...shared
}: LowerRowProps & { window: BrowserWindowRow; position: number }) {
  const { browsers } = shared;
  const below = useLevelsBelow(lineLevels, isLast);
  // Windows are numbered by their place in the session, from 1: the one at index 0 is called
  // Window 1. The number isn't tied to the window, so it can change when an earlier one closes,
  // while the id stays.
  const item: TreeItem = {
    id: window.id,
    icon: <GlobeIcon size={12} />,
    label: t`Window ${position}`,
    sublabel: `· ${browsers.windowTitle(window)}`,
  };
  // A window without tabs gets a row that says so. It is the window's sole child and therefore the
  // last one, and it takes the same levels as tabs would.
  return (
    <>
      <TreeItemRow item={item} isLast={isLast} lineLevelsPrefix={lineLevels} />
      {browsers.tabCount(window) > 0 ? (
        <WindowTabRows {...shared} window={window} lineLevels={below} />
      ) : (
        <TreeItemRow item={{ id: "empty", label: t`No tabs` }} isLast lineLevelsPrefix={below} />
      )}
    </>
  );
});
