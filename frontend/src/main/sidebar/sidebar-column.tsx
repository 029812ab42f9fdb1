/*
 * Puts its children on the sidebar surface, inside a container whose width starts at 260 px and is
 * bounded by 260 and 400. The frame state decides whether the column is collapsed, and the
 * container reports a collapse back through hideSidebar. The pointer entering asks for a peek, and
 * its leaving goes through leavePeek, which keeps the peek while a menu of the sidebar is open.
 * The context menu is suppressed except on inputs.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { prefersStillness } from "../../components/tokens/motion.ts";
import { runtime } from "../../runtime.ts";
import { SidebarAside } from "./sidebar-aside.ts";
import { leavePeek, SidebarContainer } from "./sidebar-container.tsx";

/** The left column of every window, with the width and the state that the user has left it in. */
export const SidebarColumn = observer(function SidebarColumn(props: { children: ReactNode }) {
  // Animation stays off while a pane holds web content, except during a peek.
  const { frame, panes } = runtime;
  return (
    <SidebarContainer>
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
        <SidebarAside
          aria-label={t`Sidebar`}
          data-region="sidebar"
          data-covering={frame.overlaySidebar || undefined}
          onContextMenu={(event) =>
            event.target instanceof HTMLInputElement || event.preventDefault()
          }
          onPointerEnter={() => frame.requestPeek()}
          onPointerLeave={leavePeek}
        >
          {props.children}
        </SidebarAside>
      </ResizableContainer>
    </SidebarContainer>
  );
});
