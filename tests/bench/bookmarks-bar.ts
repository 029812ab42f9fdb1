import type { Page } from "playwright-core";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { median } from "./meters/median.ts";
import { watchScriptTime } from "./meters/page-meters.ts";

const [few, many] = [10, 1000];
const [shortFolder, longFolder] = [20, 2000];
const runs = 15;

/** What the bookmarks of a user cost the tabs that show them, and how soon a long folder opens. */
export async function measureBookmarksBar({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const email = await program.storeAccount();
    const user = await signIn(url, email.replace(/@.*/, ""));
    const page = await program.start();
    await emptyThread(page).waitFor();
    for (const each of [page, await panelsOf(page)]) {
      await each.evaluate("globalThis.__name = (value) => value");
    }
    const barId = await page.evaluate(async () => {
      const runtime = window.__TOVANE_RUNTIME__;
      if (!runtime) throw new Error("The client has not started");
      await runtime.browser.openUrl({ url: "about:blank" });
      runtime.bookmarks.toggleBarVisible();
      while (!runtime.bookmarks.barNode) await new Promise(requestAnimationFrame);
      return runtime.bookmarks.barNode.row.id;
    });

    const short = await addFolder(user, barId, shortFolder);
    const long = await addFolder(user, barId, longFolder);
    await waitForBookmarks(page, 2);
    const opening: { short: number[]; long: number[] } = { short: [], long: [] };
    // In turn, so that whatever else the machine does slows down both.
    for (let run = 0; run < runs; run++) {
      opening.short.push(await timeToOpen(page, short));
      opening.long.push(await timeToOpen(page, long));
    }

    await addPages(user, barId, 2, few);
    await waitForBookmarks(page, few);
    const withFew = await scriptOfTab(page);
    await addPages(user, barId, few, many);
    await waitForBookmarks(page, many);
    const withMany = await scriptOfTab(page);
    return [
      {
        name: `Script of a tab with ${many} bookmarks in the bar to ${few}`,
        value: withMany / withFew,
        limit: 1.2,
      },
      {
        name: `Time until a menu of ${longFolder} pages shows to ${shortFolder}`,
        value: median(opening.long) / median(opening.short),
        limit: 2,
      },
    ];
  } finally {
    await program.remove();
  }
}

function addPages(user: TestUser, parent_id: string, from: number, to: number) {
  const rows = bookmarkRows(user, from, to).map((row) => ({ ...row, parent_id, kind: "item" }));
  return uploadBookmarks(user, rows);
}

/** Answers its id. */
async function addFolder(user: TestUser, parent_id: string, pages: number): Promise<string> {
  const [row] = bookmarkRows(user, 0, 1);
  const id = crypto.randomUUID();
  const fields = { id, parent_id, kind: "folder", title: `Folder ${pages}`, url: null };
  await uploadBookmarks(user, [{ ...row, ...fields }]);
  await addPages(user, id, 0, pages);
  return id;
}

function waitForBookmarks(page: Page, count: number) {
  return page.waitForFunction(
    (count) => window.__TOVANE_RUNTIME__?.bookmarks.barDisplayItems.length === count,
    count,
  );
}

/** In milliseconds, for a tab that is opened and closed again. */
async function scriptOfTab(page: Page): Promise<number> {
  const scriptMs = await watchScriptTime(page);
  const costs: number[] = [];
  for (let run = 0; run < runs; run++) {
    const before = await scriptMs();
    await page.evaluate(async () => {
      const panes = window.__TOVANE_RUNTIME__?.panes;
      const tab = panes?.navigation.openResource({
        config: { type: "browser", url: "about:blank" },
      });
      const bars = () => document.querySelectorAll(`[data-browser-toolbar="${tab?.id}"]`).length;
      while (!bars()) await new Promise(requestAnimationFrame);
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    });
    costs.push((await scriptMs()) - before);
    await page.evaluate(() => {
      const tabs = window.__TOVANE_RUNTIME__?.panes.activePane.tabs;
      if (tabs?.activeTabId) tabs.closeTab(tabs.activeTabId);
    });
  }
  return median(costs);
}

/** In milliseconds, from the press on a folder to the frame that has its menu. */
async function timeToOpen(page: Page, folderId: string): Promise<number> {
  const panels = await panelsOf(page);
  const menu = panels.getByRole("menu");
  const folder = page.locator(`[data-bookmark-item][data-sort-id="${folderId}"]`);
  await folder.waitFor();
  const shown = panels.evaluate(async () => {
    const top = () => document.querySelector('[role="menu"]')?.getBoundingClientRect().top ?? -1;
    while (top() < 0) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    return performance.timeOrigin + performance.now();
  });
  const pressedAt = await folder.evaluate((button) => {
    const now = performance.timeOrigin + performance.now();
    (button as HTMLElement).click();
    return now;
  });
  await menu.waitFor();
  const time = (await shown) - pressedAt;
  await panels.keyboard.press("Escape");
  await menu.waitFor({ state: "detached" });
  return time;
}
