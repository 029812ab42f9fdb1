import { expect, test, vi } from "vitest";
import type { BrowserBridge } from "../../../../types/browser-bridge.ts";
import { startBrowser } from "../../testing.ts";
import type { ChromeApiContext } from "./chrome-call.ts";
import { ExtensionRequests } from "./extension-requests.ts";

test("an extension whose window shows another space has its own pages, and nothing of that space", async () => {
  const { browser, calls, goTo, pageTab, runtime } = startBrowser();
  await browser.openUrl({ url: "https://own.test/" });
  await vi.waitFor(() => expect(browser.viewTabs.size).toBe(1));
  const own = pageTab(0).browserTabId;
  await vi.waitFor(() => expect(browser.hasLiveView(own)).toBe(true));
  const answers: Record<string, { result?: object; error?: string }> = {};
  let ask = (_: object) => {};
  const bridge = {
    onExtensionipcClientRequest: (listener: typeof ask) => {
      ask = listener;
      return () => {};
    },
    resolveExtensionipcClientRequest: async ({ requestId = "", ...answer }) => {
      answers[requestId] = answer;
    },
  };
  const rows = { whenRead: async () => {}, enabledRows: [{ id: "of-work" }] };
  const context = { runtime, browser, browserExtensions: rows } as unknown as ChromeApiContext;
  new ExtensionRequests(bridge as never as BrowserBridge, context).start();
  const answerTo = async (appId: string, type: string, payload: object) => {
    ask({ requestId: type, appId, type, payload });
    return vi.waitFor(() => {
      const answer = answers[type];
      if (!answer) throw new Error(`${type} has no answer`);
      delete answers[type];
      return answer;
    });
  };

  goTo("work");
  await browser.openUrl({ url: "https://work.test/" });
  const work = pageTab(0).browserTabId;
  expect(work).not.toBe(own);
  const refused = { error: expect.stringContaining("another space") };
  const refusedCalls = [
    ...["history.search", "history.deleteAll", "bookmarks.getTree", "sessions.restore"],
    ...["tabs.create", "tabs.duplicate", "windows.create", "search.query"],
  ];
  for (const type of refusedCalls) {
    const payload = { tabId: own, url: "https://bank.test/", text: "" };
    expect(await answerTo("of-home", type, payload)).toEqual(refused);
  }
  expect(await answerTo("of-home", "tabs.update", { url: "https://a.test/" })).toEqual(refused);

  calls.length = 0;
  expect(await answerTo("of-home", "tabs.reload", { tabId: own })).not.toHaveProperty("error");
  expect(calls).toContain("navigation.reload");
  expect(await answerTo("of-home", "tabs.update", { tabId: own, active: true })).toMatchObject({
    result: { url: "https://own.test/", active: false },
  });
  expect(pageTab(0).browserTabId).toBe(work);
  expect(calls).not.toContain("lifecycle.focus");
  expect(await answerTo("of-work", "tabs.update", {})).toMatchObject({
    result: { url: "https://work.test/", active: true },
  });
});
