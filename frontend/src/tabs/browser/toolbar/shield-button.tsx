import { t } from "@lingui/core/macro";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { ShieldSlashIcon } from "@phosphor-icons/react/ShieldSlash";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayPopoverTrigger } from "../../../components/popover/overlay-popover-trigger.tsx";
import { runtime } from "../../../runtime.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

const Mark = styled.span`
  position: relative;
  display: flex;
`;

const Count = styled.span`
  position: absolute;
  top: -7px;
  left: 9px;
  min-width: 14px;
  padding: 0 3px;
  border-radius: 7px;
  background: var(--blue-strong);
  color: var(--on-media-text);
  font-size: 9px;
  font-weight: 600;
  line-height: 14px;
  text-align: center;
`;

/** Tells how much was kept from the pages of a tab, and lets its site have it. */
export const ShieldButton = observer(function ShieldButton({ tab }: { tab: BrowserTab }) {
  const { browserTabId, adblockShieldOpen, incognito } = tab;
  const { adblock } = runtime.browser;
  if (!adblock?.shouldShowBadge(browserTabId)) return null;
  const count = adblock.blockedCount(browserTabId);
  const on = !adblock.isTabAllowlisted(browserTabId);
  const fields = adblockShieldOpen && {
    hostname: adblock.displayHostname(browserTabId),
    subtitle: adblock.panelSubtitle(browserTabId),
    count,
    on,
    hasSite: !tab.isEmptyPage,
    accent: incognito ? "var(--purple)" : "var(--blue)",
  };
  return (
    <OverlayPopoverTrigger
      align="end"
      open={adblockShieldOpen}
      onOpenChange={(open) => (open ? tab.openAdblockShield() : tab.closeAdblockShield())}
      contentKey={PanelContentKey.AdblockShield}
      contentProps={fields || undefined}
      onAction={() => adblock.toggleTabAllowlist(browserTabId)}
    >
      <ToolbarButton label={t`Shields`} data-browser-control="adblock" selected={adblockShieldOpen}>
        <Mark>
          {on ? <ShieldCheckIcon size={16} /> : <ShieldSlashIcon size={16} />}
          {count > 0 && <Count>{adblock.badgeCountLabel(browserTabId)}</Count>}
        </Mark>
      </ToolbarButton>
    </OverlayPopoverTrigger>
  );
});
