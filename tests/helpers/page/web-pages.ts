import type { Page } from "playwright-core";

/** Of each web page that a window of the desktop program has open, whether its tab shows or not. */
export const openAddresses = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const pages = window.__TOVANE_RUNTIME__?.browser.viewTabs.values() ?? [];
    return [...pages].map(({ url }) => url);
  });
