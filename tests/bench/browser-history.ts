import type { Page } from "playwright-core";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { watchScriptTime } from "./meters/page-meters.ts";

const [few, many] = [200, 20_000];
const visits = 10;
const dayMs = 86_400_000;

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

/** As another device has seen them, over some months. */
async function rememberPages({ spaceId, upload, userId }: TestUser, from: number, to: number) {
  const batch = 2000;
  for (let start = from; start < to; start += batch) {
    const count = Math.min(batch, to - start);
    const pages = Array.from({ length: count }, (_, index) => {
      const n = start + index;
      const last_visit_time = Date.now() - ((n % 90) + 1) * dayMs;
      const seen = { visit_count: 1 + (n % 7), typed_count: n % 2, hidden: 0, last_visit_time };
      const data = { ...seen, url: `https://page-${n}.example/`, title: `Page ${n}` };
      const owner = { space_id: spaceId, user_id: userId };
      const id = crypto.randomUUID();
      return { table: "browser_history_urls", op: "PUT", id, data: { ...data, ...owner } } as const;
    });
    await upload(pages);
  }
}

function waitForPages(page: Page, count: number) {
  return page.waitForFunction(
    (wanted) => Number(window.__TOVANE_RUNTIME__?.browserHistory.totalUrlCount) >= wanted,
    count,
    { polling: 500, timeout: 120_000 },
  );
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
