// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceMembers } from "../../testing.ts";
import { startBrowser } from "../testing.ts";
import { BrowserTab } from "./browser-tab.ts";

/**
 * Opens a page and waits until it is live, so that a test starts from a page that has arrived. The
 * answered goOn plays the message of a finished navigation.
 */
async function openPage(url = "https://a.test/") {
  const started = startBrowser();
  await started.browser.openUrl({ url });
  const tab = started.pageTab(0);
  await vi.waitFor(() => expect(tab.page.isLive).toBe(true));
  const { browserTabId: tabId } = tab;
  // Raised before it is sent, so the first goOn carries 2. A repeated number would look to the
  // address field like no navigation at all.
  let navigationGeneration = 1;
  const goOn = (next: string) =>
    started.tell("onNavigated", { tabId, url: next, navigationGeneration: ++navigationGeneration });
  return { ...started, tab, tabId, goOn };
}

test("the whole address is for who writes in the field, and an emptied field gives way to it", async () => {
  const { tab } = await openPage("https://www.a.test/page");
  expect(tab.addressText).toBe("a.test/page");
  tab.setAddressBarFocused(true);
  expect(tab.addressText).toBe("https://www.a.test/page");
  // An empty string still counts as typed, so the field stays empty while it has the focus.
  // Leaving it with blank text is what brings the address back.
  tab.updateAddressInput("");
  expect(tab.addressText).toBe("");
  tab.setAddressBarFocused(false);
  expect(tab.addressText).toBe("a.test/page");
});

test("nobody else learns what is typed above an incognito page", async () => {
  const { browser, pageTab } = await openPage();
  await browser.openUrl({ url: "https://a.test/", incognito: true });
  const asked: string[] = [];
  // The stub notes each question put to the web and answers with no proposals, so the rows awaited
  // below come from elsewhere.
  vi.stubGlobal("fetch", async (url: string) => {
    asked.push(new URL(url).searchParams.get("q") ?? "");
    return Response.json([]);
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  // The incognito page is typed in first: had its text been sent, "secret" would stand in the list
  // beside "open".
  for (const [at, text] of [
    [1, "secret"],
    [0, "open"],
  ] as const) {
    pageTab(at).setAddressBarFocused(true);
    pageTab(at).beginSuggestions();
    pageTab(at).updateAddressInput(text);
    await vi.waitFor(() => expect(pageTab(at).hasOmniboxSuggestions).toBe(true));
  }
  await vi.waitFor(() => expect(asked).toEqual(["open"]));
});

test("a row that was chosen stands in the field, without a completion, until something is typed", async () => {
  const { runtime, tab } = await openPage();
  const visited = { url: "https://two.test/", title: "Two", faviconUrl: null, score: 1 };
  // With web proposals off and a single visited page, the rows are predictable: "tw" is completed
  // by "o.test" from the history, and a search for "tw" follows.
  replaceMembers(runtime, { webSuggestEnabled: false });
  replaceMembers(runtime.browserHistory, { suggest: () => [visited] });
  tab.setAddressBarFocused(true);
  tab.beginSuggestions();
  tab.updateAddressInput("tw");
  await vi.waitFor(() => expect(tab.inlineGhostParts?.completion).toBe("o.test"));
  // The move chooses the search row, so its address stands in the field and the completion is
  // hidden. The typed "tw" is still held underneath, which is why the reset two steps on can show
  // it again.
  tab.moveSuggestion(1);
  expect([tab.addressText, tab.inlineGhostParts]).toEqual([
    expect.stringMatching(/\/search\?q=tw$/),
    null,
  ]);
  tab.resetSuggestionIndex();
  expect(tab.addressText).toBe("tw");
  tab.moveSuggestion(1);
  tab.updateAddressInput("t");
  tab.updateAddressInput("tw");
  expect([tab.addressText, tab.inlineGhostParts?.completion]).toEqual(["tw", "o.test"]);
});

test("the page has the keyboard again once a result is copied, unless the user types on", async () => {
  const { browser, runtime, tab, tabId } = await openPage();
  const focusPage = vi.spyOn(browser, "focusPage").mockReturnValue();
  // Replaced by the resolver of the pending copy, so that the test decides when the copy ends and
  // can move the focus before that.
  let endCopy = () => {};
  replaceMembers(runtime.utils, {
    writeToClipboard: () => new Promise<void>((resolve) => (endCopy = resolve)),
  });
  const sum = { kind: "answer", label: "4", primary: { type: "copy", text: "4" } } as const;
  const copy = async (typesOn: boolean) => {
    // openSuggestion leaves the field before it copies. The focus set on the next line is
    // therefore what it finds once the copy has ended.
    const copied = tab.openSuggestion({ ...sum, instant: false });
    tab.setAddressBarFocused(typesOn);
    expect(focusPage).not.toHaveBeenCalled();
    endCopy();
    await copied;
  };
  await copy(true);
  expect(focusPage).not.toHaveBeenCalled();
  await copy(false);
  expect(focusPage).toHaveBeenCalledExactlyOnceWith(tabId);
});

test("spoken words follow what was typed, and take the place of the page's address", async () => {
  const { tab } = await openPage();
  tab.addSpokenText(" good ");
  // Nothing was typed yet, so the words replace the page's address and lose their outer spaces.
  // The second call finds "good" as typed text and joins "shoes" to it with one space.
  expect(tab.inputUrl).toBe("good");
  tab.addSpokenText("shoes");
  expect(tab.inputUrl).toBe("good shoes");
});

test("an opened address shows until the page has one, and the lock is that of the page", async () => {
  const { browser, calls, goOn, tab, tabId } = await openPage("http://localhost:1/");
  browser.ensureBrowserTab(tabId)?.setVisible(true);
  tab.setInputUrl("https://b.test");
  // The typed https address earns no lock while the page below is still on http.
  expect(tab.isSecure).toBe(false);
  await tab.openTypedAddress();
  expect(tab.inputUrl).toBe("https://b.test");
  const done = ["navigation.navigate", "lifecycle.focus"];
  await vi.waitFor(() => expect(calls.slice(-2)).toEqual(done));
  // The generation rises after the field was left, so the opened address gives way to the one the
  // page reports.
  goOn("https://b.test/home");
  expect([tab.inputUrl, tab.isSecure]).toEqual(["https://b.test/home", true]);
});

test("the page's own address shows again at once when the user stays on it", async () => {
  const { browser, tab } = await openPage();
  // The visit is refused, as when the user chooses to stay, and the opened address is taken back
  // without waiting for any load.
  replaceMembers(browser, { mayLeave: async () => false });
  await tab.openTypedAddress("https://b.test/");
  expect([tab.inputUrl, tab.isAddressTyped]).toEqual(["https://a.test/", false]);
});

test("the page's own address shows again when what was opened is a file", async () => {
  const { tab, tabId, tell } = await openPage();
  await tab.openTypedAddress("https://b.test/file.zip");
  expect(tab.inputUrl).toBe("https://b.test/file.zip");
  // No navigation was told, so address and generation are as before. The end of loading is the
  // sole sign that the opened address has nothing more to wait for.
  tell("onLoadingChanged", { tabId, loading: false });
  expect(tab.inputUrl).toBe("https://a.test/");
});

// Both cases lead to the same wait: leaving the field above a page that is blank or not yet live
// remembers its address, and the text stays while the page keeps that address.
test.each(["before the page is open", "before it has arrived"])(
  "what was typed in a new tab stays there when the field is left %s",
  async (when) => {
    const { browser, pageTab } = startBrowser();
    await browser.openUrl({ url: "about:blank" });
    const tab = pageTab(0);
    tab.setAddressBarFocused(true);
    tab.setInputUrl("two wor");
    const isOpen = () => vi.waitFor(() => expect(tab.page.isLive).toBe(true));
    if (when === "before it has arrived") await isOpen();
    tab.setAddressBarFocused(false);
    await isOpen();
    // The generation rises while the address stays about:blank, which is the arrival that must not
    // take the text away.
    tab.page.update({ navigationGeneration: tab.page.navigationGeneration + 1 });
    expect(tab.inputUrl).toBe("two wor");
    // Another address ends the wait for good. The return to about:blank in the next step then
    // shows an empty field, where a wait still in force would bring "two wor" back.
    tab.page.update({ navigationGeneration: 8, url: "https://a.test/" });
    tab.page.update({ navigationGeneration: 9, url: "about:blank" });
    expect(tab.inputUrl).toBe("");
  },
);

test("half an address is still there when the client has loaded anew, unless its tab was closed", async () => {
  const { browser, tab, tabId } = await openPage();
  // The config carries the same browserTabId, under which the typed text was stored, so the new
  // tab finds it as a fresh start would.
  const opened = () => new BrowserTab("again", tab.config, tab.runtime, browser);
  tab.setAddressBarFocused(true);
  tab.setInputUrl("two wor");
  const again = opened();
  again.page.update({ navigationGeneration: 7 });
  expect(again.inputUrl).toBe("two wor");
  // Closing the tab removes the stored text, so the tab built after it starts with the page's
  // address.
  await browser.closeBrowserTab(tabId);
  expect(opened().inputUrl).toBe("https://a.test/");
});

test("a reload takes back what was typed", async () => {
  const { browser, tab, tabId } = await openPage();
  tab.setAddressBarFocused(true);
  tab.setInputUrl("b");
  // The text is dropped although the field had the focus, and the focus goes with it. The nonce
  // rises from 0 to 1 as a sign of this.
  await browser.reload(tabId);
  expect([tab.inputUrl, tab.addressBarFocused]).toEqual([tab.url, false]);
  expect(tab.addressBarResetNonce).toBe(1);
});

test("the find bar searches for what is typed last, and shows what the page has of that", async () => {
  const { requests, tab, tabId, tell } = await openPage();
  tab.openMenu();
  tab.openFind({ x: 0, y: 0, width: 9, height: 9 });
  expect(tab.menuOpen).toBe(false);
  // Three quick edits lead to two searches: "w" is asked at once, "wo" is passed over, and "word"
  // follows, as the list at the end shows.
  for (const text of ["w", "wo", "word"]) tab.find.setQuery(text);
  tab.find.prev();
  // An answer for "w" comes when the bar already holds "word", so its count of 9 must not show.
  tell("onFindResult", { tabId, text: "w", active: 1, total: 9, finalUpdate: true });
  expect(tab.find.matchLabel).toBe("");
  tell("onFindResult", { tabId, text: "word", active: 1, total: 3, finalUpdate: true });
  expect(tab.find.matchLabel).toBe("1 of 3");
  // The step back was asked for before the search for "word" had gone out, and is sent after it.
  await vi.waitFor(() => expect(requests.at(-1)?.request).toHaveProperty("options.findNext"));
  // A page that loads anew makes the count stale, but the query stays for the next search.
  tell("onLoadingChanged", { tabId, loading: true });
  expect([tab.find.query, tab.find.matchLabel]).toEqual(["word", ""]);
  tab.closeFind();
  const asked = requests.filter(({ name }) => /find/i.test(name));
  expect(asked).toEqual([
    { name: "executeFind", request: { tabId, text: "w" } },
    { name: "executeFind", request: { tabId, text: "word" } },
    {
      name: "executeFind",
      request: { tabId, text: "word", options: { findNext: true, forward: false } },
    },
    { name: "stopFind", request: { tabId } },
  ]);
});

test("zooms in steps between 40 and 249 percent, and goes on from what the page has", async () => {
  const { answers, browser, pageTab, requests, tab } = await openPage();
  // The steps past either end change nothing, because the level is clamped before it is sent.
  for (let step = 0; step < 12; step++) tab.zoomIn();
  expect(tab.zoomPercent).toBe(249);
  for (let step = 0; step < 30; step++) tab.zoomOut();
  expect(tab.zoomPercent).toBe(40);
  tab.zoomReset();
  expect(requests.at(-1)?.request).toMatchObject({ level: 0 });

  // Level 1 is shown as 120 percent. Five such levels up give 1.2^5, about 2.49, and five down
  // about 0.40, which agrees with the two ends above.
  answers.set("getZoom", 1);
  await browser.openUrl({ url: "https://b.test/" });
  await vi.waitFor(() => expect(pageTab(1).zoomPercent).toBe(120));
});

test("the menu offers an extension on its page alone", async () => {
  const { goOn, tab } = await openPage();
  const offered = () => tab.menuItems.find(({ id }) => id === "addExtension")?.available;
  expect(offered()).toBe(false);
  // The address names an extension by 32 letters, and the query behind it doesn't stand in the
  // way.
  goOn(`https://store.test/detail/name/${"a".repeat(32)}?hl=en`);
  expect(offered()).toBe(true);
});

test("a panel goes when the user does, and one about a site when the page does", async () => {
  const { browser, goOn, pageTab, tab, tabId, tabs, tell } = await openPage();
  const anchor = { x: 1, y: 2, width: 3, height: 4 };
  tab.openExtensionsMenu(anchor);
  expect([tab.extensionsMenuOpen, tab.extensionsMenuAnchor]).toEqual([true, anchor]);
  tab.openDownloadsPanel();
  expect([tab.extensionsMenuOpen, tab.extensionsMenuAnchor]).toEqual([false, null]);
  // The downloads panel isn't about the site and outlives the navigation; the ad blocking panel,
  // opened next, does not.
  goOn("https://a.test/next");
  expect(tab.downloadsPanelOpen).toBe(true);
  tab.openAdblockShield();
  goOn("https://a.test/last");
  expect(tab.adblockShieldOpen).toBe(false);

  tab.openMenu();
  await browser.openUrl({ url: "https://b.test/" });
  expect(tab.menuOpen).toBe(false);
  // The focus is put in the other page first, so that the later message for this page is a real
  // change. That change, from toolbar to page, is what closes the menu.
  tell("onViewFocused", { tabId: pageTab(1).browserTabId });
  tab.setAddressBarFocused(true);
  tabs.setActiveTab(tab.id);
  tab.openMenu();
  expect(tab.menuOpen).toBe(true);
  tell("onViewFocused", { tabId });
  expect(tab.menuOpen).toBe(false);
});

// Without an address in the config the tab takes the origin of the web search, so its host begins
// with "search.".
test("a tab without an address opens the start page of the search", () => {
  const { pageTab, panes } = startBrowser();
  panes.navigation.openResource({ config: { type: "browser" } });
  expect(pageTab(0).url).toMatch(/^https?:\/\/search\./);
});
