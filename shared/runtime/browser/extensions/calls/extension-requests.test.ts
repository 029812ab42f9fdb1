// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserBridge } from "../../../../types/browser-bridge.ts";
import { startBrowser } from "../../testing.ts";
import type { ChromeApiContext } from "./chrome-call.ts";
import { ExtensionRequests } from "./extension-requests.ts";

interface Answer {
  result?: unknown;
  error?: string;
}

/** Extensions ask by the shell, each by the id of its row. Of these the open space has "of-work". */
function start() {
  const started = startBrowser();
  const { browser, runtime } = started;
  // Holds who waits for which request, so that an answer sent to the bridge settles the promise of
  // its own question.
  const waiting = new Map<string, (answer: Answer) => void>();
  let ask = (_: object) => {};
  const bridge = {
    onExtensionipcClientRequest: (listener: typeof ask) => {
      ask = listener;
      return () => {};
    },
    // The request id is taken off here, so tests see the result or the error alone.
    resolveExtensionipcClientRequest: async ({ requestId = "", ...answer }) =>
      waiting.get(requestId)?.(answer),
  };
  // Only "of-work" counts as enabled, whichever space is open, so "of-home" can get through by its
  // pages alone.
  const rows = { whenRead: async () => {}, enabledRows: [{ id: "of-work" }] };
  const context = { runtime, browser, browserExtensions: rows } as unknown as ChromeApiContext;
  new ExtensionRequests(bridge as never as BrowserBridge, context).start();
  return {
    ...started,
    answerTo: (appId: string, type: string, payload: object, isCalled = false) =>
      new Promise<Answer>((resolve) => {
        const requestId = crypto.randomUUID();
        // Has to be set before asking, or an answer could find nobody waiting.
        waiting.set(requestId, resolve);
        ask({ requestId, appId, type, payload, isCalled });
      }),
  };
}

test("an extension whose window shows another space has its own pages, and nothing of that space", async () => {
  const { answerTo, browser, calls, goTo, pageTab } = start();
  await browser.openUrl({ url: "https://own.test/" });
  const own = pageTab(0).browserTabId;
  // The calls on this tab further down get through only while the browser knows a session for it.
  await vi.waitFor(() => expect(browser.hasLiveView(own)).toBe(true));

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
    // Naming its own tab doesn't help here, as these calls aren't among those that concern one
    // page.
    const payload = { tabId: own, url: "https://bank.test/", text: "" };
    expect(await answerTo("of-home", type, payload)).toEqual(refused);
  }
  // This call does concern one page, but without a tab id there is no page to be its own.
  expect(await answerTo("of-home", "tabs.update", { url: "https://a.test/" })).toEqual(refused);

  // Emptied so that the checks below see only what the following calls cause.
  calls.length = 0;
  expect(await answerTo("of-home", "tabs.reload", { tabId: own })).not.toHaveProperty("error");
  expect(calls).toContain("navigation.reload");
  // The update is answered, yet the tab stays in the background: the page of the open space
  // remains in front and nothing takes the focus.
  expect(await answerTo("of-home", "tabs.update", { tabId: own, active: true })).toMatchObject({
    result: { url: "https://own.test/", active: false },
  });
  expect(pageTab(0).browserTabId).toBe(work);
  expect(calls).not.toContain("lifecycle.focus");
  // With no tab id, an extension of the open space reaches the active tab.
  expect(await answerTo("of-work", "tabs.update", {})).toMatchObject({
    result: { url: "https://work.test/", active: true },
  });
});

test("what an extension shows takes the keyboard from nobody who writes, unless they have called it", async () => {
  const { answerTo, calls, pageTab, tabs } = start();
  const field = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => field.remove());
  // Together with the focused field this makes the page look as if the user were writing in it.
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  field.focus();
  const create = (isCalled: boolean) =>
    answerTo("of-work", "tabs.create", { url: "https://a.test/" }, isCalled);
  // The same request opens its tab in front when the user has called the extension, and behind
  // otherwise.
  expect(await create(true)).toMatchObject({ result: { active: true } });
  expect(await create(false)).toMatchObject({ result: { active: false } });
  const [first, second] = [pageTab(0), pageTab(1)];
  expect(tabs.activeTab).toBe(first);
  const show = (isCalled: boolean) =>
    answerTo("of-work", "tabs.update", { tabId: second.browserTabId, active: true }, isCalled);
  calls.length = 0;
  await show(false);
  // Both are checked, since neither the active tab may change nor the shell be told to move the
  // focus.
  expect([tabs.activeTab, calls]).toEqual([first, []]);
  await show(true);
  expect([tabs.activeTab, calls]).toEqual([second, ["lifecycle.focus"]]);
  // Removing has no result, and an undefined one counts as absent in this comparison.
  expect(await answerTo("of-work", "tabs.remove", { tabId: first.browserTabId })).toEqual({});
  const restore = (isCalled: boolean) => answerTo("of-work", "sessions.restore", {}, isCalled);
  // Restoring isn't toned down to the background but refused without a call by the user. The
  // closed tab is still there to restore afterwards.
  expect(await restore(false)).toEqual({ error: expect.stringContaining("gesture") });
  expect(tabs.activeTab).toBe(second);
  expect(await restore(true)).toMatchObject({ result: { tab: { url: "https://a.test/" } } });
  // In the page of a frame too, unless that tells otherwise.
  const frame = document.createElement("iframe");
  // An own property hides the getter of the document, and deleting it at the end brings the getter
  // back.
  Object.defineProperty(document, "activeElement", { value: frame, configurable: true });
  onTestFinished(() => void Reflect.deleteProperty(document, "activeElement"));
  const shown = tabs.activeTab;
  await create(false);
  expect(tabs.activeTab).toBe(shown);
  // The mark tells that nobody writes in the frame, so a new tab may come to the front even
  // uncalled.
  frame.toggleAttribute("data-without-caret");
  await create(false);
  expect(tabs.activeTab).not.toBe(shown);
});
