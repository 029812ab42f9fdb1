// @vitest-environment happy-dom
import { FiltersEngine } from "@ghostery/adblocker";
import { expect, test, vi } from "vitest";
import type { EngineTabStatus } from "#shared/types/browser-engine.ts";
import { argumentsOf, linksSentBy, printedLines, servingShell, settle } from "../testing.ts";
import { AdblockRulesFile } from "./adblock-rules-file.ts";
import { pagesOf, place } from "./testing.ts";

async function openWindows(...users: string[]) {
  const serving = servingShell();
  const windows = [];
  for (const userId of users) {
    const opened = await serving.openWindow({ userId, currentSpaceId: "home" });
    windows.push({ ...opened, ...pagesOf(opened) });
  }
  const openTabs = async () => {
    const listed = await serving.shell.browser.listTabs();
    return listed.ok ? listed.value.map(({ browserTabId }) => browserTabId) : [];
  };
  return { ...serving, windows: windows as [Opened, Opened], openTabs };
}

type Serving = ReturnType<typeof servingShell>;
type Opened = Awaited<ReturnType<Serving["openWindow"]>> & ReturnType<typeof pagesOf>;

test("no window makes an engine before its client opens a page", async () => {
  const { host, shell, windows } = await openWindows("anna");
  const [{ run, tovane, window }] = windows;
  expect(await run("lifecycle.status", "a")).toMatchObject({ ok: false, code: "tab_not_found" });
  expect(await tovane.browser.engineInvoke("browser.engine.lifecycle.list")).toEqual({
    ok: true,
    value: [],
  });
  const makeEngine = vi.spyOn(shell.browser, "engine", "get");
  tovane.browser.requestMemoryPoll();
  window.close();
  expect(makeEngine).not.toHaveBeenCalled();
  expect(argumentsOf(host, "createView")).toEqual([]);
});

test("a client that has loaded anew takes an open tab at whatever address it is", async () => {
  const { host, windows, openTabs } = await openWindows("anna");
  const [{ open, run, viewOf }] = windows;
  const created = await Promise.all([open("a"), open("a")]);
  expect(created[0]).toEqual(created[1]);
  await viewOf("a").page.loadURL("https://elsewhere.example/");
  expect(await open("a")).toMatchObject({ value: { url: "https://elsewhere.example/" } });
  expect([await openTabs(), argumentsOf(host, "createView")]).toMatchObject([["a"], [{}]]);

  const other = pagesOf(windows[0], "other");
  // It is told whose the tab is.
  const tab = { ...other.identityOf("a"), partition: "persist:other", spaceId: "home" };
  const prepared = await windows[0].tovane.browser.productInvoke("browser.product.tab.prepare", {
    ...tab,
    browserWindowId: windows[0].id,
  });
  expect(prepared).toMatchObject({ value: { profileId: "profile" } });
  await expect(other.run("lifecycle.create", "a")).rejects.toThrow("different identity");
  expect(await run("lifecycle.destroy", "a")).toMatchObject({ ok: true });
  await settle();
  await expect(run("lifecycle.create", "a")).rejects.toThrow("No placement registered");
});

test("a client that has loaded anew is told of its incognito pages, whose tabs it does not store", async () => {
  const { windows } = await openWindows("anna", "anna");
  const [{ open, tovane }, second] = windows;
  await open("a");
  await open("secret", { partition: "incognito-1" });
  const url = "https://secret.example/";
  const config = {
    type: "browser",
    browserTabId: "secret",
    url,
    title: "secret.example",
    incognito: true,
  };
  const offered = [{ tabs: [{ config }], targetPaneId: null, sourceSpaceId: "home" }];
  expect(await tovane.tabs.flushPendingAttached()).toEqual(offered);
  expect(await second.tovane.tabs.flushPendingAttached()).toEqual([]);
  await tovane.browser.moveTabToWindow({ tabId: "secret" });
  expect(await tovane.tabs.flushPendingAttached()).toEqual([]);
});

test("a page goes to another window with its mute, and ends with that one", async () => {
  const { host, windows, openTabs } = await openWindows("anna", "anna");
  const [first, second] = windows;
  await first.open("a");
  await first.show("a");
  const view = first.viewOf("a");
  await first.tovane.browser.setAudioMuted({ tabId: "a", muted: true });
  const heard = vi.fn();
  for (const { tovane } of windows) tovane.browser.onPageFocused(heard);

  await second.open("a");
  expect([first.viewOf("a"), second.viewOf("a")]).toEqual([undefined, view]);
  await second.show("a");
  expect([view.getBounds(), view.page.isAudioMuted()]).toEqual([place, true]);
  host.fire(view.page, "mouse-down");
  expect(heard).toHaveBeenCalledOnce();
  await expect(first.tovane.browser.getZoom({ tabId: "a" })).rejects.toThrow("no engine identity");

  first.window.close();
  expect(await openTabs()).toEqual(["a"]);
  second.window.close();
  await settle();
  expect([await openTabs(), view.page.isDestroyed()]).toEqual([[], true]);
});

test("a page stays in the window of its user, whoever asks for it", async () => {
  const { windows } = await openWindows("anna", "ben");
  const [annas, bens] = windows;
  await annas.open("a");
  await expect(bens.open("a")).rejects.toThrow("belongs to another user");
  expect([annas.viewOf("a"), bens.viewOf("a")]).toEqual([expect.anything(), undefined]);
});

test("a window that closes ends all its pages, also when one of them fails", async () => {
  const lines = printedLines();
  const { shell, windows, openTabs } = await openWindows("anna");
  const [{ open, window }] = windows;
  for (const tabId of ["a", "b", "c"]) await open(tabId);
  const refusal = { ok: false, code: "failed", message: "refused" } as const;
  vi.spyOn(shell.browser.engine.lifecycle, "destroyTabSync").mockReturnValueOnce(refusal);
  window.close();
  expect([await openTabs(), lines.length]).toEqual([["a"], 1]);
});

test("the pages of a window end when its user leaves, and what they offer to keep", async () => {
  const { shell, windows, openTabs } = await openWindows("anna", "ben");
  const [first, second] = windows;
  const { accounts } = first.tovane;
  for (const id of ["anna", "ben"])
    await accounts.add({ id, email: `${id}@example.com`, addedAt: 1 }, "secret");
  await first.open("a");
  await second.open("b");
  await accounts.attachUserToWindow("anna");
  expect(await openTabs()).toEqual(["a", "b"]);
  first.tovane.browser.setOffers({ userId: "anna", offers: [] });
  expect(await first.tovane.browser.getOffers()).not.toBeNull();
  await accounts.clearToken("anna");
  expect(await openTabs()).toEqual(["b"]);
  expect(await first.tovane.browser.getOffers()).toBeNull();
  await second.tovane.accounts.attachUserToWindow("anna");
  expect(await openTabs()).toEqual([]);
  // Cleared with the account.
  expect(shell.userPartitions.ofUser("ben")).toEqual(["persist:profile"]);
});

test("incognito pages are told to nobody outside, and forgotten with the last of them", async () => {
  const { host, shell, windows } = await openWindows("anna");
  const [{ open, run, tovane, viewOf }] = windows;
  const partition = "incognito-1";
  await open("a", { partition });
  const requested = vi.fn();
  tovane.browser.onNewTabRequested(requested);
  const url = "https://next.example/";
  host.askForWindow(viewOf("a").page, { url, isPressed: true, disposition: "background-tab" });
  const request = { url, activate: false, sourceBrowserTabId: "a", incognito: true };
  expect(requested.mock.calls).toEqual([[request]]);
  await open("b", { partition });

  const ask = (method: string, params: object) =>
    shell.daemon.localMethods.get(`browser.engine.${method}`)?.(params as never);
  expect(await ask("lifecycle.list", {})).toEqual({ ok: true, value: [] });
  const { identityOf } = windows[0];
  expect(await ask("capture.screenshot", identityOf("a"))).toMatchObject({ ok: false });
  const hidden = { ...identityOf("none"), input: { browserTabId: "a" } };
  expect(await ask("page.setAudioMuted", hidden)).toMatchObject({ code: "tab_not_found" });

  const removed = vi.spyOn(shell.browser.engine.profile, "removeProfile");
  await run<EngineTabStatus>("lifecycle.destroy", "a");
  await settle();
  expect(removed).not.toHaveBeenCalled();
  await run("lifecycle.destroy", "b");
  await settle();
  expect(removed).toHaveBeenCalledOnce();
  expect(shell.userPartitions.ofUser("anna")).toEqual([]);
});

test("a link of ours opens from a web page only when the user agrees, also one that looks like a page", async () => {
  const { host, windows } = await openWindows("anna");
  const [{ open, tovane, viewOf }] = windows;
  await open("a");
  const requested = vi.fn();
  tovane.browser.onNewTabRequested(requested);
  const questions: string[] = [];
  let isAgreed = false;
  host.answers.agrees = (question) => {
    questions.push(question);
    return isAgreed;
  };
  const links = ["tovane-local://new", `${import.meta.env.WEB_ORIGIN}/ref/connect/token`];
  const pressed = { isPressed: true, disposition: "foreground-tab" } as const;
  for (isAgreed of [false, true]) {
    for (const url of links) host.askForWindow(viewOf("a").page, { url, ...pressed });
    await settle();
    expect(linksSentBy(host)).toEqual(isAgreed ? links : []);
  }
  const asked = links.map((url) => `a.example wants to open this in Tovane:\n${url}`);
  expect(questions).toEqual([...asked, ...asked]);
  expect(requested).not.toHaveBeenCalled();
});

test("the ad blocker's rules last, and its window hears what they have refused", async () => {
  const { host, shell, windows } = await openWindows("anna", "ben");
  const [anna, ben] = windows;
  const rules = FiltersEngine.parse("||ads.example^").serialize();
  const { rulesArtifactId } = await anna.tovane.browser.adblockUpdateEngine(rules);
  expect(await ben.tovane.browser.adblockRulesArtifactId()).toBe(rulesArtifactId);
  const kept = new AdblockRulesFile(() => shell.appData.global.adblockRulesFile());
  expect(await kept.read()).toMatchObject({ rulesArtifactId });

  await anna.open("a");
  const heard = vi.fn();
  for (const { tovane } of windows) tovane.browser.onAdblockBlocked(heard);
  const settings = { partition: "persist:profile", enabled: true, allowlist: [] };
  await anna.tovane.browser.adblockUpdateSettings(settings);
  const url = "https://ads.example/banner";
  expect(await host.load(anna.viewOf("a").page, { url, type: "image" })).toBe(false);
  await settle();
  const pageUrl = anna.viewOf("a").page.getURL();
  expect(heard).toHaveBeenCalledExactlyOnceWith({ url, pageUrl, browserTabId: "a" });
});

test("the record of the engine names tabs and events, and keeps what pages know to itself", async () => {
  const { shell, windows } = await openWindows("anna");
  const [{ id, open, run, viewOf }] = windows;
  const { browser } = shell;
  expect(await browser.getBrowserEngineDiagnostics()).toMatchObject({
    initialized: false,
    tabs: [],
    events: [],
  });
  await open("a");
  await open("b", { partition: "incognito-b" });
  const message = { __tovane_tab_msg__: true, type: "login", payload: "Secret" } as const;
  for (const browserTabId of ["a", "b", "gone"]) {
    const tab = { browserTabId, sessionId: "s", profileId: "profile", navigationGeneration: 1 };
    browser.handleEngineEvent({ ...tab, at: 1, type: "tab_message", payload: { message } });
    browser.handleEngineEvent({ ...tab, at: 2, type: "title_changed", payload: { title: "Mine" } });
  }
  const { tabs, events } = await browser.getBrowserEngineDiagnostics();
  const { page } = viewOf("a");
  expect(tabs).toMatchObject([
    {
      url: "https://a.example/",
      windowId: id,
      spaceId: "home",
      webContents: { destroyed: false, id: page.id, url: page.getURL(), crashed: false },
    },
    { browserTabId: "b", windowId: id, webContents: { destroyed: false } },
  ]);
  expect(events.at(-6)).toMatchObject({ browserTabId: "a", payload: { type: "login" } });
  expect(events.at(-5)).toMatchObject({ at: 2, payload: { title: "Mine" } });
  const others = [tabs.slice(1), events.filter(({ browserTabId }) => browserTabId !== "a")];
  expect(JSON.stringify([others, events.at(-6)])).not.toMatch(/Secret|Mine|example/);

  await run("lifecycle.discard", "a");
  for (let at = 0; at < 250; at++) {
    const tab = { browserTabId: "a", sessionId: "s", profileId: "profile" };
    const event = { ...tab, at, navigationGeneration: 1, payload: undefined };
    browser.handleEngineEvent({ ...event, type: "navigation_started" });
  }
  const later = await browser.getBrowserEngineDiagnostics();
  expect(later.tabs[0]?.webContents).toEqual({ destroyed: true });
  expect([later.events.length, later.events[0]?.at]).toEqual([200, 50]);
});

test("a page out of sight is given up when memory runs short, the longest unseen first", async () => {
  const { host, shell, windows } = await openWindows("anna");
  const [{ open, run, show }] = windows;
  for (const tabId of ["a", "b", "c"]) {
    await open(tabId);
    await show(tabId);
    host.clock.advance(10);
  }
  await run("lifecycle.hide", "a");
  await run("lifecycle.hide", "b");
  const { browserTabs } = windows[0].shellWindow;
  expect(browserTabs.listDiscardCandidates()).toMatchObject([
    { tabId: "a", kind: "browser" },
    { tabId: "b", kind: "browser" },
  ]);
  const getMetrics = vi.spyOn(host.app, "getMetrics").mockReturnValue(
    [...browserTabs.views.values()].map(({ page }) => ({
      pid: page.getOSProcessId(),
      type: "page",
      workingSetKb: 100,
      peakWorkingSetKb: 100,
    })),
  );
  expect(shell.memoryBudget.evictTo(200)).toEqual([{ tabId: "a", kind: "browser", kb: 100 }]);
  await vi.waitFor(() => expect([...browserTabs.views.keys()]).toEqual(["b", "c"]));
  expect(shell.browser.getTabStatus("a")?.url).toBe("https://a.example/");

  // Of a page without a process of its own there is nothing to tell.
  getMetrics.mockReturnValue([]);
  expect(browserTabs.pollMemory()).toEqual({});
});
