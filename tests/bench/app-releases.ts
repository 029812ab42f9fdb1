/*
 * Compares how soon "Activity" shows for an app with 1000 releases and for one with 10. Both apps
 * are made by sending a message in a thread, and measuring waits until the page's own database has
 * their releases. Each round opens both and keeps the ratio of the two times, and the median of
 * the 21 ratios is the figure.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { send } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

const rounds = 21;
const [few, many] = [10, 1000];

/** How soon "Activity" shows for an app with many earlier releases, as against one with a handful. */
export async function measureAppReleases(url: string): Promise<Figure[]> {
  await signIn(url, "often-released");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("often-released");
    const fewId = await makeApp(page, few);
    const manyId = await makeApp(page, many);
    const ratios: number[] = [];
    for (let round = 0; round < rounds; round++) {
      // Both times of a ratio are taken one right after the other, so a slow spell of the machine
      // mostly cancels out: 36 ms and 30 ms give 1.2.
      const fewMs = await page.evaluate(openActivity, fewId);
      ratios.push((await page.evaluate(openActivity, manyId)) / fewMs);
    }
    const name = `"Activity" with ${many} earlier releases, as against ${few}`;
    return [{ name, value: median(ratios), limit: 1.2 }];
  } finally {
    await profile.close();
  }
}

async function makeApp(page: Page, releases: number): Promise<string> {
  const links = page.locator("a[href^='tovane://app/']");
  // Counted before the message is sent, so that `nth(count)` is the link that comes with the
  // answer. With one link there already, it is the one at index 1.
  const count = await links.count();
  await send(page, `[mock:app,${releases}]`);
  const href = await links.nth(count).getAttribute("href");
  const id = href?.split("/").at(-1) ?? "";
  await page.waitForFunction(hasReleases, [id, releases] as const, { timeout: 60_000 });
  return id;
}

/** In the page: its database has all of them. */
async function hasReleases([id, releases]: readonly [string, number]): Promise<boolean> {
  const sql = "SELECT count(*) AS count FROM deploy_jobs WHERE drive_item_id = ?";
  const rows = await window.__TOVANE_RUNTIME__?.db.getAll(sql, [id]);
  // Without a runtime or a row this compares NaN, which is false, and the wait goes on.
  return Number(rows?.[0]?.count) >= releases;
}

/** In the page: the time until the first releases of the app are drawn. */
async function openActivity(appId: string): Promise<number> {
  const panes = window.__TOVANE_RUNTIME__?.panes;
  const shown = "[role=group][aria-label^='Deploy ']";
  const place = { viewMode: "manage", contentSection: "release" } as const;
  const begunAt = performance.now();
  panes?.navigation.openResource({
    config: { type: "app", appId, appName: "", spaceId: "", ...place },
  });
  // Nine is less than either app has, so the wait ends for both.
  while (document.querySelectorAll(shown).length < 9) await new Promise(requestAnimationFrame);
  const shownMs = performance.now() - begunAt;
  const tab = panes?.work.tabs.activeTabId;
  if (tab) panes?.closeTabById(tab, { force: true });
  // Releases still drawn would end the wait of the next opening at once.
  while (document.querySelector(shown)) await new Promise(requestAnimationFrame);
  return shownMs;
}
