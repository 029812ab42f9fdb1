/*
 * Shows how much was blocked for a tab, with a panel in which blocking can be switched for its
 * site. The counts, texts and the list of allowed sites come from the runtime's adblock object by
 * the tab's id, while the tab holds whether the panel is open.
 */
import { t } from "@lingui/core/macro";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { ShieldSlashIcon } from "@phosphor-icons/react/ShieldSlash";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { CountMark } from "../../../components/button/count-mark.tsx";
import { OverlayPopoverTrigger } from "../../../components/popover/overlay-popover-trigger.tsx";
import { runtime } from "../../../runtime.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/** Tells how much was kept from the pages of a tab, and lets its site have it. */
export const ShieldButton = observer(function ShieldButton({ tab }: { tab: BrowserTab }) {
  const { browserTabId, adblockShieldOpen, incognito } = tab;
  const { adblock } = runtime.browser;
  // Nothing is drawn without an adblock object, or when it wants no badge for this tab. The code
  // below relies on this check.
  if (!adblock?.shouldShowBadge(browserTabId)) return null;
  const count = adblock.blockedCount(browserTabId);
  // Turned around: a tab on the allowlist has its shield off, and gets the slashed icon.
  const on = !adblock.isTabAllowlisted(browserTabId);
  // False while the panel is closed, so its texts are not worked out for nothing. It is passed on
  // as undefined then.
  const fields = adblockShieldOpen && {
    hostname: adblock.displayHostname(browserTabId),
    subtitle: adblock.panelSubtitle(browserTabId),
    count,
    on,
    hasSite: !tab.isEmptyPage,
    accent: incognito ? "var(--purple)" : "var(--blue)",
  };
  // The panel's action is not looked at: whatever it sends toggles the allowlist. A count of 0
  // goes to the mark as it is, without asking for a label.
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
        <CountMark count={count && adblock.badgeCountLabel(browserTabId)}>
          {on ? <ShieldCheckIcon size={16} /> : <ShieldSlashIcon size={16} />}
        </CountMark>
      </ToolbarButton>
    </OverlayPopoverTrigger>
  );
});
