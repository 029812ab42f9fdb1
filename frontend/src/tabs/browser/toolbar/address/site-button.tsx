import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { LockSimpleIcon } from "@phosphor-icons/react/LockSimple";
import { observer } from "mobx-react-lite";
import type { ComponentProps } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { Favicon } from "../../../../components/icon/favicon.tsx";
import { BoxButton } from "./box-button.tsx";

interface SiteButtonProps extends Omit<ComponentProps<typeof BoxButton>, "label"> {
  tab: BrowserTab;
}

/** Carries the sign of the page, or of the one that Enter would open. */
export const SiteButton = observer(function SiteButton({ tab, ...rest }: SiteButtonProps) {
  return (
    <BoxButton
      label={t`Site information`}
      data-browser-control="site-info"
      disabled={tab.isEmptyPage}
      {...rest}
    >
      <SiteSign tab={tab} />
    </BoxButton>
  );
});

const SiteSign = observer(function SiteSign({ tab }: { tab: BrowserTab }) {
  const row = tab.selectedUnifiedSuggestion;
  // What was typed and left there is no address of this page.
  if (tab.isAddressTyped && !tab.addressBarFocused) return <GlobeIcon size={14} />;
  // A copy of it would stay on the disk.
  const faviconUrl = tab.incognito ? null : (row?.faviconUrl ?? tab.favicon);
  if (faviconUrl) return <Favicon url={tab.url} faviconUrl={faviconUrl} size={14} />;
  return tab.isSecure ? <LockSimpleIcon size={14} /> : <GlobeIcon size={14} />;
});
