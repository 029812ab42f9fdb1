import type { Page } from "playwright-core";
import { patienceMs } from "../patience.ts";

/** Of each web page that a window of the desktop program has open, whether its tab shows or not. */
export const openAddresses = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const pages = window.__TOVANE_RUNTIME__?.browser.viewTabs.values() ?? [];
    return [...pages].map(({ url }) => url);
  });

/** The first of the sample sites. */
export const siteOn = (serviceUrl: string) => serviceUrl.replace("127.0.0.1", "one.localhost");

/** What a tab of the desktop program shows, once it is there. Incognito pages can't be found. */
export async function webPage(page: Page, url: string | RegExp): Promise<Page> {
  const isIt = (shown: string) => (typeof url === "string" ? shown === url : url.test(shown));
  for (const end = Date.now() + patienceMs; Date.now() < end; await page.waitForTimeout(50)) {
    const found = page
      .context()
      .pages()
      .find((each) => isIt(each.url()));
    if (found) return found;
  }
  throw new Error(`No tab shows ${url}`);
}

/** Opens the options of the sample extension that keeps links. */
export async function openShelfOptions(page: Page): Promise<Page> {
  await page.evaluate(async () => {
    const { browser } = Object(window.__TOVANE_RUNTIME__);
    const shelf = browser.extensionActions.find(({ title = "" }) => title === "Shelf");
    await browser.openUrl({ url: `chrome-extension://${shelf.extensionId}/${shelf.optionsPath}` });
  });
  return webPage(page, /\.extension\.invalid\/options\.html$/);
}
