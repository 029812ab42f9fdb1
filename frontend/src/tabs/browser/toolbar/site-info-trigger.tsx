/*
 * Hangs the site panel from whatever element it is given. The tab holds whether the panel is open,
 * and a SiteInfo made on mount supplies its fields and carries out its actions.
 */
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { SiteInfo, type SiteInfoAction } from "#shared/runtime/browser/tab/site-info.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayPopoverTrigger } from "../../../components/popover/overlay-popover-trigger.tsx";
import { runtime } from "../../../runtime.ts";

interface SiteInfoTriggerProps {
  tab: BrowserTab;
  /** One element, which the panel hangs from. */
  children: ReactNode;
}

/** Opens what is known of the site that a tab shows. */
export const SiteInfoTrigger = observer(function SiteInfoTrigger({
  tab,
  children,
}: SiteInfoTriggerProps) {
  const { browserTabId, siteInfoOpen } = tab;
  // Made once per mount, for the id that the tab has then. It is null where the window offers no
  // bridge: the panel then gets no fields, and its actions do nothing.
  const [site] = useState(() => {
    const bridge = window.tovane?.siteInfo;
    return bridge ? new SiteInfo(runtime, bridge, browserTabId) : null;
  });
  // Reads again at each opening, so that the panel does not rest on what an earlier one found.
  useEffect(() => {
    if (siteInfoOpen) void site?.readAnew();
  }, [site, siteInfoOpen]);

  return (
    <OverlayPopoverTrigger
      open={siteInfoOpen}
      onOpenChange={(open) => (open ? tab.openSiteInfo() : tab.closeSiteInfo())}
      contentKey={PanelContentKey.SiteInfo}
      contentProps={{ ...site?.view }}
      onAction={(action) => void site?.run(action as SiteInfoAction)}
    >
      {children}
    </OverlayPopoverTrigger>
  );
});
