/*
 * Shows the strip while the tab hangs and ties its two buttons to the runtime, with the keyboard
 * going to the page after either.
 */
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { runtime } from "../../../runtime.ts";
import { HangingStrip } from "./hanging-strip.tsx";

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
    // Comes before the await, so that the keyboard has a place during the reload; the page is
    // focused only once that has settled without an error.
    onLeave();
    await browser.reload(browserTabId);
    browser.focusPage(browserTabId);
  };
  return <HangingStrip onWait={wait} onReload={reload} />;
});
