import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { SidebarTab } from "#shared/runtime/sidebar/sidebar-tabs.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { prefersStillness } from "../../components/tokens/motion.ts";
import { titleStripHeight } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { ChatsTab } from "./chats/chats-tab.tsx";
import { DownloadAppDialogHost } from "./download-app-dialog-host.tsx";
import { DriveTab } from "./drive/drive-tab.tsx";
import { SidebarNav } from "./foot/sidebar-nav.tsx";
import { SidebarSignInFooter } from "./foot/sidebar-sign-in-footer.tsx";
import { HomeTab } from "./home/home-tab.tsx";
import { PinnedSection } from "./pins/pinned-section.tsx";
import { SidebarAside } from "./sidebar-aside.ts";
import { SidebarContainer } from "./sidebar-container.tsx";

const TitleBarSpacer = styled.div`
  flex: none;
  height: ${titleStripHeight}px;
`;

const DriveDialogs = onDemand(
  async () => (await import("../../drive/drive-dialogs.tsx")).DriveDialogs,
);

/** The left column of a user's window. */
export function Sidebar() {
  useShortcut("mod+shift+/", () => runtime.support.openReport(), {
    name: t`Feedback and help`,
    global: true,
  });
  return (
    <>
      <SidebarContainer>
        <Column />
      </SidebarContainer>
      <DownloadAppDialogHost />
    </>
  );
}

const Column = observer(function Column() {
  const { frame, panes } = runtime;
  return (
    <ResizableContainer
      storageKey="sidebar"
      defaultSize={260}
      minSize={260}
      maxSize={400}
      collapseAt={120}
      onCollapse={() => frame.hideSidebar()}
      collapsed={frame.sidebarCollapsed}
      animated={frame.sidebarPeeking || !panes.hasWebContentInAnyPane}
      revealOnLaunch={!prefersStillness()}
      showHandleIndicator={false}
      handleOffsetPx={6}
      dragHandleProps={{ "aria-label": t`Resize sidebar` }}
    >
      <Content />
    </ResizableContainer>
  );
});

const Content = observer(function Content() {
  const { drive, frame, panes, session } = runtime;
  const { active } = panes.sidebarPins.tabs;
  const Tab = tabViews[active];
  return (
    <SidebarAside
      aria-label={t`Sidebar`}
      onContextMenu={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
      onPointerEnter={() => frame.requestPeek()}
      onPointerLeave={() => frame.cancelPeek()}
    >
      {frame.sidebarTitleBarSpacer && <TitleBarSpacer />}
      <PinnedSection />
      <Tab />
      <SidebarNav active={active} onSelect={selectTab} />
      {drive.tree && <DriveDialogs tree={drive.tree} />}
      <SidebarSignInFooter onRequireAuth={() => session.requireAuth()} />
    </SidebarAside>
  );
});

const tabViews = { home: HomeTab, chats: ChatsTab, drive: DriveTab };

function selectTab(tab: SidebarTab) {
  const { chat, sidebarPins } = runtime.panes;
  sidebarPins.tabs.select(tab);
  if (chat.homeOpen) chat.closeHome();
}
