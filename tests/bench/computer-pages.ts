/*
 * Counts what the settings page draws again with many computers and a browser with 2,000 tabs. The
 * tabs and devices are set up before the page opens; then the tree of tabs is unfolded once,
 * widened to 500 and folded again, so that the first measurement covers only its reopening. The
 * next two change one tab outside the shown part and one device, and count the views that react.
 */
import type { Page } from "playwright-core";
import { signIn as signInDevice, type TestUser } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { changeLocalRows } from "../helpers/page/local-database.ts";
import { openSettings } from "../helpers/page/settings-page.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { post } from "./meters/remote-threads.ts";
import { countRenders, rendersOf, waitForLateViews } from "./meters/render-count.ts";

/**
 * Together with the cloud computer these make 30 cards.
 */
const deviceCount = 29;
const tabCount = 2000;
const openTabs = 500;

/** What the cards of 30 computers draw again when something changes, with 2,000 tabs in the browser of one of them. */
export async function measureComputerPages(url: string): Promise<Figure[]> {
  const user = await signInDevice(url, "well-equipped");
  await post(url, user, crypto.randomUUID(), `[mock:browser-tabs,${tabCount}]`);
  const deviceIds = await registerDevices(url, user);
  const profile = await openProfile(url);
  try {
    // Comes before the page is opened, as a document that is already loaded does not get it.
    await profile.context.addInitScript(countRenders);
    const page = await profile.openAs("well-equipped");
    await openSettings(page);
    const card = page.getByRole("group", { name: "Cloud computer" });
    const row = (name: string) => card.getByRole("button", { name }).first();
    await row("Browsers").click();
    await row("Tovane browser").click();
    await row("Session").press("ArrowRight");
    await row("Page 1").waitFor();
    // The list is widened while the tree is open, and the wider list has to survive the folding
    // below: the measurement waits for page 500.
    await showTabs(page);
    await row("Browsers").click();
    await waitForLateViews(page);

    const redrawnRows = await drawnAgain(page, "item", async () => {
      await row("Browsers").click();
      await row(`Page ${openTabs}`).waitFor();
      await page.waitForTimeout(1000);
    });
    // Tab 2,000 lies beyond the 500 shown, so its new title is nowhere to be seen and no view has
    // a reason to be drawn.
    const forHiddenTab = await rendersOf(page, () => renameTab(page, tabCount));
    const computer = { computerId: deviceIds[0], connection_state: "online" };
    const redrawnCards = await drawnAgain(page, "card", async () => {
      // Reports the first device as online; the other cards have nothing new to show.
      await ask(url, "POST /dev/computer", computer);
      await page.waitForTimeout(2000);
    });
    return [
      { name: `Rows drawn twice as a tree of ${openTabs} opens`, value: redrawnRows, limit: 0 },
      { name: "Views drawn again for the title of a hidden tab", value: forHiddenTab, limit: 0 },
      { name: "Cards drawn again when one computer changes", value: redrawnCards, limit: 1 },
    ];
  } finally {
    await profile.close();
  }
}

async function registerDevices(url: string, { spaceId, token }: TestUser): Promise<string[]> {
  const ids = [];
  for (let number = 1; number <= deviceCount; number++) {
    const name = `Device ${number}`;
    const device = { platform: "linux", label: name, deviceId: name };
    const route = `POST /spaces/${spaceId}/computers/register`;
    // Devices are registered one after the other, so the ids keep their order and the first
    // belongs to "Device 1".
    ids.push((await ask(url, route, device, token)).body.id);
  }
  return ids;
}

/** As many clicks on "Show 10 more" would. */
async function showTabs(page: Page) {
  await page.evaluate((count) => {
    const { panel } = window.__TOVANE_RUNTIME__?.computerSettings ?? {};
    const tab = window.__TOVANE_RUNTIME__?.computerSettings.browserTabs[0];
    // Starts from 10 shown tabs and adds 10 a call, so 500 take 49 calls, from 10 up to 490.
    for (let shown = 10; shown < count; shown += 10) {
      panel?.view.showMoreBrowserTabs(String(tab?.window_id), count);
    }
  }, openTabs);
}

/** How many different values this property had in the views that an action draws again. */
async function drawnAgain(page: Page, name: string, act: () => Promise<void>): Promise<number> {
  // The set holds ids, so a row drawn three times counts once. Object() turns a missing value into
  // an empty object; all views without an id therefore share the one entry undefined.
  await page.evaluate((name) => {
    const drawn = new Set<unknown>();
    Object.assign(window, { drawnAgain: drawn });
    window.onViewDrawn = (props) => name in props && drawn.add(Object(props[name]).id);
  }, name);
  await act();
  return page.evaluate(() => (window as unknown as { drawnAgain: Set<unknown> }).drawnAgain.size);
}

/** As the computer of the tab would. Resolves when the page knows of it. */
async function renameTab(page: Page, number: number) {
  // The id is looked up by the old title first, because after the change the title no longer finds
  // the tab.
  const id = await page.evaluate((title) => {
    const tabs = window.__TOVANE_RUNTIME__?.computerSettings.browserTabs;
    return String(tabs?.find((tab) => tab.title === title)?.id);
  }, `Page ${number}`);
  await changeLocalRows(page, "UPDATE browser_tabs SET title = 'New title' WHERE id = ?", id);
  await page.waitForFunction((id) => {
    const tabs = window.__TOVANE_RUNTIME__?.computerSettings.browserTabs;
    return tabs?.find((tab) => tab.id === id)?.title === "New title";
  }, id);
  // The runtime knows the title before the views have had time to react, so this gives needless
  // draws the chance to happen and be counted.
  await page.waitForTimeout(500);
}
