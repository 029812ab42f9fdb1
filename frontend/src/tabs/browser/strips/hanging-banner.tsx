import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { Button } from "../../../components/button/button.tsx";
import { runtime } from "../../../runtime.ts";
import { Strip } from "./strip.ts";

interface HangingBannerProps {
  tab: BrowserTab;
  /** Has the letters until the page has the keyboard. */
  onLeave: () => void;
}

export const HangingBanner = observer(function HangingBanner({ tab, onLeave }: HangingBannerProps) {
  const { browser } = runtime;
  const { browserTabId } = tab;
  if (!tab.isHanging) return null;
  const wait = () => {
    tab.waitForPage();
    browser.focusPage(browserTabId);
  };
  const reload = async () => {
    onLeave();
    await browser.reload(browserTabId);
    browser.focusPage(browserTabId);
  };
  return (
    <Strip role="status">
      {t`This page isn't responding.`}
      <Button $size="sm" onClick={wait}>
        {t`Wait`}
      </Button>
      <Button $size="sm" onClick={reload}>
        {t`Reload`}
      </Button>
    </Strip>
  );
});
