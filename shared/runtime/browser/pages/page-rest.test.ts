import { expect, test, vi } from "vitest";
import { parseStoredTabConfig } from "../../workspace/tabs/config/tab-config-schemas.ts";
import { BrowserChallengeStore } from "../challenge/browser-challenge-store.ts";
import { startBrowser } from "../testing.ts";

async function openPage() {
  const started = startBrowser();
  await started.browser.openUrl({ url: "https://a.test/" });
  const { browserTabId: tabId, page } = started.pageTab(0);
  await vi.waitFor(() => expect(page.isLive).toBe(true));
  return { ...started, page, tabId };
}

test("a page that was given up is opened again in its old tab, and ends with that", async () => {
  const { browser, calls, page, tabId } = await openPage();
  browser.ensureBrowserTab(tabId).setVisible(true);
  calls.length = 0;
  await browser.discardView(tabId);
  expect(browser.hasLiveView(tabId)).toBe(false);
  await browser.restoreView(tabId, page.url);
  expect(browser.hasLiveView(tabId)).toBe(true);
  await browser.discardView(tabId);
  await browser.closeBrowserTab(tabId);
  const seen = ["lifecycle.discard", "tab.prepare", "lifecycle.create", "lifecycle.show"];
  expect(calls).toEqual([...seen, "lifecycle.discard", "lifecycle.destroy"]);
});

test("a tab is stored with where it has been", async () => {
  const { pageTab, tabId, tell } = await openPage();
  const history = { addresses: ["https://a.test/", "https://b.test/"], position: 1 };
  tell("onNavigated", { tabId, url: "https://b.test/", navigationGeneration: 2, history });
  expect(parseStoredTabConfig(pageTab(0).config)).toMatchObject({ history });
});

test("a page that rested shows again only where its tab still does", async () => {
  const { browser, calls, requests, tabId } = await openPage();
  await browser.freezeView(tabId);
  await browser.unfreezeView(tabId);
  expect(calls.at(-1)).toBe("lifecycle.hide");
  expect(requests.map(({ name }) => name)).toEqual(expect.arrayContaining(["freeze", "unfreeze"]));
  browser.ensureBrowserTab(tabId).setVisible(true);
  await browser.freezeView(tabId);
  await browser.unfreezeView(tabId);
  expect(calls.at(-1)).toBe("lifecycle.show");
});

test("the user is asked to solve what a page wants solved, until it goes on", async () => {
  const { runtime, tabId, tell } = await openPage();
  const store = new BrowserChallengeStore(runtime);
  store.init();
  const say = (payload: object) =>
    tell("onTabMessage", { tabId, msg: { type: "challenge", payload } });
  const banner = () => store.bannerForTab(tabId);
  say({ state: "detected", kind: "hcaptcha" });
  expect(banner()).toMatchObject({ mode: "user_action", subtitle: "a.test", showRetry: false });
  say({ state: "solved", kind: "hcaptcha" });
  expect(banner().visible).toBe(false);
  say({ state: "detected", kind: "turnstile" });
  expect(banner().title).toMatch(/not supported/);
  tell("onNavigated", { tabId, url: "https://a.test/", navigationGeneration: 2 });
  expect(banner().visible).toBe(false);
  store.close();
});
