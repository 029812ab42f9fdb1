import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { announcements } from "#shared/runtime/workspace/preferences/announcements.ts";
import { runtime } from "../../runtime.ts";
import * as Place from "../places.tsx";
import { AppSurfaceHost } from "./app-surface-host.tsx";
import { ShellRow } from "./shell-session.tsx";
import { useUserShortcuts } from "./use-user-shortcuts.ts";

const WorkspaceRow = styled.main`
  position: relative;
  display: flex;
  flex: 1;
  min-width: 0;

  /* The window's own buttons lie above the panel then. */
  &[data-beside-panel] {
    --window-controls-right: 0px;
  }
`;

/** The window of a user, and of nobody where the platform lets a visitor in. */
export const UserShell = observer(function UserShell() {
  const {
    automations,
    bookmarks,
    browserImport,
    frame,
    panes,
    passwordFill,
    session,
    tabs,
    terminal,
  } = runtime;
  const hasChrome = !frame.isFullScreen;
  const hasPanel = hasChrome && terminal.activeTerminal !== null;
  useUserShortcuts();

  return (
    <ShellRow inert={panes.isCovered}>
      {frame.showAppSidebar && <Place.WindowShortcuts />}
      {tabs.switcherOpen && <Place.TabSwitcherHost />}
      {hasChrome && frame.showAppSidebar && <Place.Sidebar />}
      <WorkspaceRow data-workspace data-beside-panel={hasPanel || undefined}>
        <Workspace />
        {passwordFill.filling?.prompts.active?.tabId === null && <Place.LeftSavePrompt />}
      </WorkspaceRow>
      {hasPanel && <Place.DockedTerminalPanel />}
      {hasChrome && <Place.ShortcutPanelHost />}
      <Place.CommandPaletteHost />
      {session.isLoggedInAsUser && <Place.ReportIssueHost />}
      {session.isLoggedInAsUser && <Place.TeammateDialogs />}
      {automations.panel && <Place.AutomationModal />}
      {browserImport.isOpen && <Place.BrowserImportDialog />}
      {bookmarks.isAsking && <Place.BookmarkEditDialog />}
      {hasChrome && announcements.length > 0 && <Place.AnnouncementCards />}
    </ShellRow>
  );
});

const Workspace = observer(function Workspace() {
  const { frame, hasSignedOutShell, panes, session } = runtime;
  const { appSurfaceOpen, work } = panes;
  const isWorkShown = work.visible && !appSurfaceOpen;
  // Full screen has no strip of tabs: the bar of the tab itself takes the corner.
  const isCornerTaken = frame.isFullScreen && isWorkShown && work.tabs.tabCount > 0;
  const isUser = session.isLoggedInAsUser;
  return (
    <>
      {appSurfaceOpen && <AppSurfaceHost />}
      {/* Else the sign-in form covers it, and would fetch its code for nothing. */}
      {!appSurfaceOpen && (isUser || hasSignedOutShell) && <Place.ChatPaneView />}
      {isUser && (isWorkShown || work.holdsUsedPage) && <Place.WorkPanes isShown={isWorkShown} />}
      {!appSurfaceOpen && isUser && !isCornerTaken && <Place.PaneControls />}
    </>
  );
});
