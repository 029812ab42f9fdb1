/*
 * Composes the sidebar from top to bottom: an optional spacer, the pins, the view of the active
 * tab, the navigation and the sign-in footer. The active tab lives in the runtime; the navigation
 * reports a choice to selectTab, which changes it there, and the observing content then draws
 * another view.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { SidebarTab } from "#shared/runtime/workspace/sidebar/sidebar-tabs.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { titleStripHeight } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { ChatsTab } from "./chats/chats-tab.tsx";
import { DownloadAppDialogHost } from "./download-app-dialog-host.tsx";
import { DriveTab } from "./drive/drive-tab.tsx";
import { SidebarNav } from "./foot/sidebar-nav.tsx";
import { SidebarSignInFooter } from "./foot/sidebar-sign-in-footer.tsx";
import { HomeTab } from "./home/home-tab.tsx";
import { PinnedSection } from "./pins/pinned-section.tsx";
import { SidebarColumn } from "./sidebar-column.tsx";

const TitleBarSpacer = styled.div`
  flex: none;
  height: ${titleStripHeight}px;
`;

/**
 * The import sits inside a function, so this module does not load the dialogs when it is itself
 * loaded. They are rendered only once the drive has a tree.
 */
const DriveDialogs = onDemand(
  async () => (await import("../../drive/drive-dialogs.tsx")).DriveDialogs,
  // A note would push the bar up, which is the last in the column.
  () => true,
);

/** The left column of a user's window. */
export function Sidebar() {
  useShortcut("mod+shift+/", () => runtime.support.openReport(), {
    name: t`Feedback and help`,
    global: true,
  });
  return (
    <>
      <SidebarColumn>
        <Content />
      </SidebarColumn>
      <DownloadAppDialogHost />
    </>
  );
}

const Content = observer(function Content() {
  const { drive, frame, panes, session } = runtime;
  const { active } = panes.sidebarPins.tabs;
  // The capital letter matters: JSX would take a lowercase name for an HTML element.
  const Tab = tabViews[active];
  return (
    <>
      {frame.sidebarTitleBarSpacer && <TitleBarSpacer />}
      <PinnedSection />
      <Tab />
      <SidebarNav active={active} onSelect={selectTab} />
      {drive.tree && <DriveDialogs tree={drive.tree} />}
      <SidebarSignInFooter onRequireAuth={() => session.requireAuth()} />
    </>
  );
});

/**
 * Read only when Content renders, by which time the module has run to its end, so it may stand
 * below it.
 */
const tabViews = { home: HomeTab, chats: ChatsTab, drive: DriveTab };

function selectTab(tab: SidebarTab) {
  const { chat, sidebarPins } = runtime.panes;
  sidebarPins.tabs.select(tab);
  // An open home view in the chat pane is closed as well, also when the chosen tab was already
  // active.
  if (chat.homeOpen) chat.closeHome();
}
