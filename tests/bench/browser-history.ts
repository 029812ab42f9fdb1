import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { rememberPages, waitForPages } from "./meters/history-rows.ts";
import { watchScriptTime } from "./meters/page-meters.ts";

const [few, many] = [200, 20_000];
const visits = 10;

/** What it costs to visit a web page after many others. */
export async function measureBrowserHistory({ url, data }: ServiceProcess): Promise<Figure[]> {
  const site = `http://one.localhost:${new URL(url).port}`;
  const program = new DesktopProgram(url, data);
  try {
    const email = await program.storeAccount();
    const user = await signIn(url, email.replace(/@.*/, ""));
    await rememberPages(user, 0, few);
    const page = await program.start();
    await emptyThread(page).waitFor();
    const tabId = await page.evaluate(
      (address) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url: address }),
      site,
    );
    const costOf = async (pages: number) => {
      await waitForPages(page, pages);
      await visitPages(page, String(tabId), site, 5);
      const scriptMs = await watchScriptTime(page);
      const costs: number[] = [];
      for (let round = 0; round < 3; round++) {
        const before = await scriptMs();
        await visitPages(page, String(tabId), site, visits);
        costs.push((await scriptMs()) - before);
      }
      return Math.min(...costs) / visits;
    };
    const cheap = await costOf(few);
    await rememberPages(user, few, many);
    const name = `Script of a visit after ${many} pages to that after ${few}`;
    return [{ name, value: (await costOf(many)) / cheap, limit: 1.2 }];
  } finally {
    await program.remove();
  }
}

/** Each until it stands in the history. */
async function visitPages(page: Page, tabId: string, site: string, count: number) {
  for (let visit = 0; visit < count; visit++) {
    const url = `${site}/${visit % 2 ? "form" : "dark"}`;
    await page.evaluate(
      ([browserTabId, address]) =>
        window.__TOVANE_RUNTIME__?.browser.navigateView(browserTabId, address),
      [tabId, url] as const,
    );
    await page.waitForFunction(
      (address) => window.__TOVANE_RUNTIME__?.browserHistory.recentRows[0]?.url === address,
      url,
      { polling: 100 },
    );
  }
}
