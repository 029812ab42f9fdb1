import { expect, test, vi } from "vitest";
import { chromeTabIdFor } from "../../../../types/chrome-tab-id.ts";
import { startBrowser } from "../../testing.ts";
import { askWith } from "./testing.ts";

const options = "chrome-extension://abcdefghijklmnopabcdefghijklmnop/options.html?a=1";

function start() {
  const started = startBrowser();
  const { browser, runtime } = started;
  const ask = askWith({ runtime, browser, appId: "row" });
  return { ...started, ask };
}

test("an extension opens tabs, shows them, leads them on and closes them", async () => {
  const { ask, browser, calls, pageTab, runtime, tabs } = start();
  const first = await ask("tabs.create", { url: "https://a.test/" });
  const { browserTabId } = pageTab(0);
  const id = chromeTabIdFor(browserTabId);
  expect(first).toMatchObject({ id, url: "https://a.test/", active: true, incognito: false });
  expect(browser.hasLiveView(browserTabId)).toBe(true);

  await ask("tabs.create", { url: options, active: false });
  expect(pageTab(1).page.url).toBe(options);
  expect(tabs.activeTab).toBe(pageTab(0));
  const tabId = pageTab(1).browserTabId;
  expect(await ask("tabs.update", { tabId, active: true })).toMatchObject({ active: true });
  expect(tabs.activeTab).toBe(pageTab(1));
  expect(calls.at(-1)).toBe("lifecycle.focus");

  await ask("tabs.update", { url: "https://b.test/" });
  await vi.waitFor(() => expect(calls.at(-1)).toBe("navigation.navigate"));
  await ask("tabs.reload");
  expect(calls.at(-1)).toBe("navigation.reload");
  await ask("tabs.remove", { tabId });
  expect(calls).toContain("lifecycle.destroy");
  expect(tabs.tabs).toEqual([pageTab(0)]);
  expect(runtime.recentlyClosed.entries).toMatchObject([{ tabConfig: { browserTabId: tabId } }]);
});

test("an extension opens windows as tabs, and uses the page in view as its user does", async () => {
  const { ask, calls, pageTab, requests, tabs } = start();
  const url = ["https://a.test/", options];
  expect(await ask("windows.create", { url })).toMatchObject({
    id: 1,
    tabs: [{}, { url: options }],
  });
  await ask("tabs.duplicate", { tabId: pageTab(0).browserTabId });
  await ask("search.query", { text: "a b", disposition: "NEW_TAB" });
  expect(tabs.tabs).toHaveLength(4);
  expect(pageTab(2).page.url).toBe("https://a.test/");
  expect(pageTab(3).page.url).toContain("/search?q=a%20b");

  await ask("tabs.setZoom", { zoomFactor: 1.44 });
  expect(await ask("tabs.getZoom")).toBe(1.44);
  expect(requests.at(-1)).toMatchObject({ name: "setZoom", request: { level: expect.closeTo(2) } });
  await ask("tabs.goBack");
  expect(calls.at(-1)).toBe("navigation.back");
});

test.for([
  ["a page that would lose what was typed stays open", "tabs.remove"],
  ["and does not go on elsewhere", "tabs.update"],
])("%s", async ([, type = ""]) => {
  const { answers, ask, calls, pageTab, runtime, tabs } = start();
  await ask("tabs.create", { url: "https://a.test/" });
  answers.set("page.asksBeforeLeaving", true);
  vi.spyOn(runtime, "confirm").mockResolvedValue(false);
  await ask(type, { tabId: pageTab(0).browserTabId, url: "https://b.test/" });
  expect(tabs.tabs).toHaveLength(1);
  expect(calls).not.toContain("navigation.navigate");
});

test.for([
  ["tabs.create", { url: "javascript:alert(1)" }, "Extensions can't open javascript:alert(1)"],
  ["tabs.create", { url: "file:///etc/passwd" }, "Extensions can't open file:///etc/passwd"],
  ["tabs.update", { tabId: "gone" }, "Browser tab not found: gone"],
  ["tabs.reload", {}, "No web page is open"],
  ["tabs.move", {}, "chrome.tabs.move is not available"],
  ["windows.create", { incognito: true }, "Extensions can't open incognito windows"],
  ["downloads.pause", {}, "chrome.downloads.pause is not available"],
] as const)("%s %o says why it can't", async ([type, payload, reason]) => {
  const { ask, browser } = start();
  // Extensions know nothing of it, so it is not the page that they mean.
  await browser.openUrl({ url: "https://secret.test/", incognito: true });
  await expect(ask(type, payload)).rejects.toThrow(reason);
});
