// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { EngineEvent, EngineEventPayloads } from "#shared/types/browser-engine.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";
import { pagesOf, place } from "./testing.ts";

async function openWindow(serving = servingShell()) {
  const opened = await serving.openWindow({ currentSpaceId: "home" });
  opened.window.show();
  return { ...serving, ...opened, ...pagesOf(opened) };
}

function eventOf<Type extends EngineEvent["type"]>(
  type: Type,
  payload: EngineEventPayloads[Type],
): EngineEvent {
  const tab = { browserTabId: "a", sessionId: "session of profile", profileId: "profile" };
  return { type, ...tab, navigationGeneration: 1, at: 0, payload } as EngineEvent;
}

const parked = { ...place, x: -100_000 };

test("a page loads out of sight, and shows where the client has a place for its tab", async () => {
  const { window, open, run, show, suspend, viewOf } = await openWindow();
  await open("a");
  const { page } = viewOf("a");
  expect([page.getURL(), page.isAudioMuted()]).toEqual(["https://a.example/", true]);
  expect(window.content.children).toEqual([]);

  await show("a", { ...place, x: 259.6, width: 628.7 });
  expect([viewOf("a").getBounds(), page.isAudioMuted()]).toEqual([place, false]);
  // A link that is opened in the background covers nothing.
  await open("b");
  expect(window.content.children).toEqual([viewOf("a")]);
  await run("lifecycle.hide", "a");
  // Music plays on.
  expect([viewOf("a").getBounds(), page.isAudioMuted()]).toEqual([parked, false]);

  await show("a");
  suspend({ source: "app-surface", suspended: true });
  expect(viewOf("a").getBounds()).toEqual(parked);
  window.page.reload();
  await settle();
  await show("a");
  expect(viewOf("a").getBounds()).toEqual(place);
});

test("the store's button comes back when the client loads anew before its question is answered", async () => {
  const { shell, window, open } = await openWindow();
  await open("a");
  await open("b");
  const run = vi.spyOn(shell.browser.engine.page, "runScript");
  const extension = { extensionId: "a".repeat(32), name: "Reader" };
  shell.browser.handleEngineEvent(eventOf("extension_requested", extension));
  window.page.reload();
  await settle();
  expect(run.mock.calls.map(([{ browserTabId }]) => browserTabId)).toEqual(["a"]);
});

test("one page in place of another touches these two, and an equal report none", async () => {
  const { host, open, run, show } = await openWindow();
  for (let tab = 0; tab < 20; tab++) await open(`t${tab}`);
  for (const tabId of ["t1", "t2", "t1"]) await show(tabId);
  await run("lifecycle.hide", "t2");
  const touched = () => {
    const writes = ["setBounds", "setAudioMuted", "setBackgroundThrottling", "add", "loadURL"];
    const targets = host.calls.filter(({ name }) => writes.includes(name));
    host.calls.length = 0;
    return new Set(targets.map(({ target }) => target)).size;
  };
  touched();
  await run("lifecycle.hide", "t1");
  await run("lifecycle.show", "t2");
  // Each is a view and its page.
  expect(touched()).toBe(4);
  for (let pass = 0; pass < 100; pass++) await show("t2");
  expect(touched()).toBe(0);
});

test("a page that somebody else has moved goes back, and one in full screen gets the whole window", async () => {
  const { host, shell, window, tovane, open, run, show, viewOf } = await openWindow();
  const heard: unknown[] = [];
  tovane.browser.onHtmlFullScreen((event) => heard.push(event));
  await open("a");
  await show("a");
  const view = viewOf("a");
  view.setBounds({ ...place, y: 0 });
  expect(view.getBounds()).toEqual(place);

  const setFullScreen = (isFullScreen: boolean) =>
    shell.browser.handleEngineEvent(eventOf("html_fullscreen_changed", { isFullScreen }));
  setFullScreen(true);
  const { width, height } = window.getContentBounds();
  expect(view.getBounds()).toEqual({ x: 0, y: 0, width, height });
  expect(argumentsOf(host, "setBackgroundColor").at(-1)).toEqual(["#FF000000"]);
  window.setBounds({ x: 0, y: 0, width: 1500, height: 900 });
  await show("a", { ...place, width: 500 });
  expect(view.getBounds()).toEqual({ x: 0, y: 0, width: 1500, height: 900 });
  setFullScreen(false);
  expect(view.getBounds()).toEqual({ ...place, width: 500 });

  // The user has left it by the window.
  window.setFullScreen(true);
  setFullScreen(true);
  window.setFullScreen(false);
  expect(view.getBounds()).toEqual({ ...place, width: 500 });
  expect(heard).toEqual([true, false, true].map((isFullScreen) => ({ tabId: "a", isFullScreen })));
  expect(await run("lifecycle.hide", "a")).toMatchObject({ ok: true });
});

test("the keyboard follows a press in a page, and goes there when the client asks for it", async () => {
  const { host, window, tovane, open, run, show, viewOf } = await openWindow();
  const heard: string[] = [];
  tovane.browser.onPageFocused(({ tabId }) => heard.push(`press ${tabId}`));
  tovane.browser.onViewFocused(({ tabId }) => heard.push(`focus ${tabId}`));
  for (const tabId of ["a", "b"]) await open(tabId);
  await show("a");
  host.fire(viewOf("a").page, "mouse-down");
  expect(heard.splice(0)).toEqual(["press a"]);

  window.page.focus();
  expect(await run("lifecycle.focus", "b")).toMatchObject({ ok: true });
  // Nobody sees it yet.
  expect(window.page.isFocused()).toBe(true);
  await show("b");
  expect(viewOf("b").page.isFocused()).toBe(true);
  expect(heard).toEqual(["focus b"]);
});

test("the client hears what a page does, and once more when it has loaded anew", async () => {
  const { shell, tovane, open } = await openWindow();
  await open("a");
  const { browser } = tovane;
  const heard: unknown[] = [];
  const note = (name: string) => (event: { tabId: string }) => {
    const { tabId, ...fields } = event;
    heard.push([name, tabId, fields]);
  };
  browser.onLoadingChanged(note("loading"));
  browser.onLoadFailed(note("failed"));
  browser.onFaviconChanged(note("icon"));
  browser.onThemeChanged(note("theme"));
  browser.onAudioStateChanged(note("audio"));
  browser.onTabMessage(note("message"));
  const tell = <Type extends EngineEvent["type"]>(
    type: Type,
    payload: EngineEventPayloads[Type],
  ) => {
    shell.browser.handleEngineEvent(eventOf(type, payload));
    return heard.splice(0);
  };
  const failure = { url: "https://none.example/", errorCode: -105, message: "no such server" };
  expect(tell("navigation_failed", failure)).toEqual([
    ["loading", "a", { loading: false }],
    ["failed", "a", failure],
  ]);
  const committed = (url: string) =>
    tell("navigation_committed", {
      url,
      canGoBack: false,
      canGoForward: false,
      isByItself: false,
      isReturn: false,
      history: { addresses: [], position: 0 },
    });
  const icon = (favicon: string | null) => tell("favicon_changed", { favicon });
  expect(icon("https://a.example/icon.png")).toHaveLength(1);
  committed("https://a.example/next");
  expect(icon(null)).toEqual([]);
  expect(committed("https://b.example/")).toEqual([["icon", "a", { favicon: null }]]);
  expect(icon(null)).toEqual([["icon", "a", { favicon: null }]]);

  const theme = { color: "#123456", topEdgeUniform: false };
  expect(tell("theme_color_changed", { ...theme, canvasDark: true })).toEqual([
    ["theme", "a", theme],
  ]);
  expect(tell("theme_color_changed", { ...theme, color: null, canvasDark: true })).toEqual([]);
  await browser.setAudioMuted({ tabId: "a", muted: true });
  const audio = ["audio", "a", { isMediaPlaying: true, isAudioMuted: true }];
  expect(tell("media_changed", { playing: true })).toEqual([audio]);
  const message = { __tovane_tab_msg__: true, type: "form", payload: 1 } as const;
  expect(tell("tab_message", { message })).toEqual([["message", "a", { msg: message }]]);

  await open("a");
  expect(heard).toEqual([["theme", "a", theme], audio]);
});

test("what lies behind a page has the colour that its document begins with", async () => {
  const { host, shell, tovane, open } = await openWindow();
  await open("a");
  const paint = (run: () => void) => {
    host.calls.length = 0;
    run();
    return argumentsOf(host, "setBackgroundColor").flat();
  };
  const sample = (canvasDark: boolean) => () =>
    shell.browser.handleEngineEvent(
      eventOf("theme_color_changed", { color: null, topEdgeUniform: true, canvasDark }),
    );
  expect(paint(sample(true))).toEqual(["#FF121212"]);
  expect(paint(sample(true))).toEqual([]);
  expect(paint(sample(false))).toEqual(["#FFFFFFFF"]);
  const start = () => shell.browser.handleEngineEvent(eventOf("navigation_started", undefined));
  const end = () => shell.browser.handleEngineEvent(eventOf("navigation_finished", undefined));
  const arrive = () =>
    shell.browser.handleEngineEvent(
      eventOf("navigation_committed", {
        url: "https://two.test/",
        canGoBack: true,
        canGoForward: false,
        isByItself: false,
        isReturn: false,
        history: { addresses: [], position: 0 },
      }),
    );
  // A way that leads to a download, and then one within the document, both leave it as it is.
  expect([start, end, arrive].flatMap(paint)).toEqual([]);
  expect([start, arrive].flatMap(paint)).toEqual(["#FF141414"]);
  expect(paint(() => tovane.shell.setAppFrameUnderlay("#f3f3f3"))).toEqual(["#FFF3F3F3"]);
});
