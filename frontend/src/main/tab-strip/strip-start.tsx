/*
 * Draws the left end of a pane's tab strip, which takes up width only in the leftmost pane. Two
 * independent conditions from the shared frame state decide what stands there: an empty stretch
 * for the window controls, and the account menu with the sidebar button. Both boxes stay in place
 * at zero width when not needed, so that opening and closing can be animated.
 */
import { t } from "@lingui/core/macro";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { PaneId } from "#shared/runtime/workspace/panes/open-defaults.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { slideEasing } from "../../components/tokens/motion.ts";
import { spacing, windowControlsReserve } from "../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { AccountMenu } from "../sidebar/account-menu.tsx";

/**
 * Clipping hides the content while the box is narrower than it is, as on the way to a width of 0.
 */
const Opening = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.xs}px;
  overflow: clip;
  transition: width 0.16s ${slideEasing}, max-width 0.16s ${slideEasing},
    padding-left 0.16s ${slideEasing}, opacity 0.12s;
`;

/**
 * The group's own width follows from its content and could not be animated, so max-width is moved
 * instead. Content over 140 px would be cut off.
 */
const openGroup = { maxWidth: 140, paddingLeft: 10, opacity: 1 };
const closedGroup = { maxWidth: 0, paddingLeft: 0, opacity: 0 };

/** Where the strip begins at the window's edge: room for its controls, and the way back to the sidebar. */
export const StripStart = observer(function StripStart({ paneId }: { paneId: PaneId }) {
  const { frame, panes, session } = runtime;
  const isLeftmost = frame.leftmostPaneId === paneId;
  // With the sidebar column in view, the controls lie over its header and the strip needs no room
  // for them.
  const clearsControls =
    isLeftmost && frame.windowControlsInSidebarHeader && !frame.sidebarColumnVisible;
  const offersSidebar = isLeftmost && frame.sidebarToggleVisible;
  // Native views take their new places at once.
  const transition = panes.hasWebContentInAnyPane ? "none" : undefined;
  const label = t`Show sidebar`;

  return (
    <>
      <Opening style={{ width: clearsControls ? windowControlsReserve("mac") : 0, transition }} />
      <Opening style={{ ...(offersSidebar ? openGroup : closedGroup), transition }}>
        {offersSidebar && session.isLoggedInAsUser && <AccountMenu />}
        {offersSidebar && (
          <OverlayTooltip text={label} shortcut="mod+e" side="bottom">
            <ChromeIconButton aria-label={label} onClick={() => frame.showSidebar()}>
              <SidebarSimpleIcon />
            </ChromeIconButton>
          </OverlayTooltip>
        )}
      </Opening>
    </>
  );
});
