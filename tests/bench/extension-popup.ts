/*
 * Compares two waits in the desktop program: from the press on an extension's button to the first
 * paint of its popup, and from opening an almost empty tab to its first paint. Both are taken in
 * turn in each round, and the popup and the tab are closed again before the next. Starts and
 * paints are all in milliseconds since 1970, which lets times from different pages and from this
 * process be subtracted.
 */
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread, send } from "../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../helpers/page/web-pages.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

/** The best of several counts: other programs can only make one slower. */
const openings = 7;

const emptyPage = "data:text/html,<p>.";

/** How soon an extension shows something below its button. */
export async function measureExtensionPopup({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    await send(page, "[mock:extensions]");
    await page.getByText("The browser has extensions now.").waitFor();
    const site = `${siteOn(url)}/`;
    const browserTabId = await openTab(page, site);
    await webPage(page, site);
    // Two ids are needed: the row's own id to toggle the popup, and the extension's id to find the
    // popup by its address.
    const shelf = await page.evaluate(async () => {
      const sql = "SELECT id, extension_id FROM browser_extensions WHERE name = 'Shelf'";
      const [row] = (await window.__TOVANE_RUNTIME__?.db.getAll(sql)) ?? [];
      return { browserExtensionId: String(row?.id), extensionId: String(row?.extension_id) };
    });

    const popups: number[] = [];
    const views: number[] = [];
    for (let opening = 0; opening < openings; opening++) {
      // The call is not awaited, so the start time goes back at once and the search for the popup
      // runs while it opens.
      const from = await page.evaluate(
        (action) => {
          const anchor = { x: 600, y: 50, width: 28, height: 28 };
          void window.tovane?.browser?.toggleExtensionPopup?.({ ...action, anchor });
          return Date.now();
        },
        { browserTabId, browserExtensionId: shelf.browserExtensionId },
      );
      const popup = await webPage(
        page,
        `https://${shelf.extensionId}.extension.invalid/popup.html`,
      );
      popups.push((await firstPicture(popup)) - from);
      await popup.keyboard.press("Escape");
      // The popup may have closed before this wait begins, so a wait that fails does not end the
      // measurement.
      await popup.waitForEvent("close").catch(() => {});

      const begin = Date.now();
      const tabId = await openTab(page, emptyPage);
      const view = await webPage(page, emptyPage);
      views.push((await firstPicture(view)) - begin);
      await page.evaluate((id) => window.__TOVANE_RUNTIME__?.browser.closeBrowserTab(id), tabId);
      // A press that follows at once would belong to the one before.
      await page.waitForTimeout(600);
    }
    return [
      {
        name: "From the press on an extension's button to its popup, to a new view",
        value: Math.min(...popups) / Math.min(...views),
        limit: 1.5,
      },
    ];
  } finally {
    await program.remove();
  }
}

async function openTab(page: Page, url: string): Promise<string> {
  const id = await page.evaluate(
    (to) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url: to }),
    url,
  );
  return id ?? "";
}

/** In milliseconds since 1970. */
function firstPicture(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        // With buffered entries, a paint from before the observer is still delivered, so a page
        // that was quicker than this call does not hang it. The paint's time counts from the
        // page's time origin, which is added to get clock time.
        const observer = new PerformanceObserver((list) => {
          const [paint] = list.getEntries();
          if (paint) resolve(performance.timeOrigin + paint.startTime);
        });
        observer.observe({ type: "paint", buffered: true });
      }),
  );
}
