/*
 * Draws the strip at the top of the sidebar, with a button that switches the account and, while
 * the sync status asks for it, the offline badge. A double click on the strip is handled as one on
 * a window's title bar. The left padding comes from a CSS variable that leaves room for the window
 * controls.
 */
import { t } from "@lingui/core/macro";
import { UserSwitchIcon } from "@phosphor-icons/react/UserSwitch";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { titleStripHeight } from "../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { actAsTitleBar } from "../../components/window-controls/title-bar.ts";
import { runtime } from "../../runtime.ts";
import { SyncBadge } from "./sync-badge.tsx";

/** What comes and goes stands to the left of what stays, and moves nothing. */
const Strip = styled.header`
  display: flex;
  flex: none;
  flex-direction: row-reverse;
  align-items: center;
  gap: 4px;
  height: ${titleStripHeight}px;
  padding: 0 ${sidebarPillGutter}px 0 var(--window-controls-left);
`;

/**
 * The row is reversed, so the button, first in the source, sits at the right edge. The badge
 * mounts to its left and does not shift it.
 */
export const TitleStrip = observer(function TitleStrip() {
  const { syncStatus } = runtime;
  return (
    <Strip data-sidebar-top-strip onDoubleClick={actAsTitleBar}>
      <SwitchAccountButton />
      {syncStatus.showOfflineBadge && <SyncBadge />}
    </Strip>
  );
});

/**
 * The tooltip's open state is held here and not left to the tooltip, because a click has to be
 * able to close it.
 */
function SwitchAccountButton() {
  const [isExplained, setExplained] = useState(false);
  // The tooltip is closed and focus given up before the gate shows, so that neither is left behind
  // on the button.
  const switchAccount = () => {
    setExplained(false);
    leaveFocus();
    runtime.accountGate.show();
  };
  return (
    <OverlayTooltip
      text={t`Switch account`}
      side="bottom"
      open={isExplained}
      onOpenChange={setExplained}
    >
      <ChromeIconButton $size={28} aria-label={t`Switch account`} onClick={switchAccount}>
        <UserSwitchIcon />
      </ChromeIconButton>
    </OverlayTooltip>
  );
}
