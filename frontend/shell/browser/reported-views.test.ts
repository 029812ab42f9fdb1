// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { RendererFocusState } from "#shared/types/focus.ts";
import { argumentsOf, servingShell } from "../testing.ts";
import { pagesOf, place } from "./testing.ts";

/**
 * Opens one window with `count` pages named t0, t1 and so on, and returns helpers that play the
 * client's part.
 */
async function openPages(count: number) {
  const serving = servingShell();
  const opened = await serving.openWindow({ currentSpaceId: "home" });
  const { shellWindow, tovane, window } = opened;
  window.show();
  const pages = pagesOf(opened);
  const tabIds = Array.from({ length: count }, (_, position) => `t${position}`);
  for (const tabId of tabIds) await pages.open(tabId);
  // The first id shown counts as the active tab. `state` is spread last, so a test can override
  // any of these values.
  const report = (shown: string[], state: Partial<RendererFocusState> = {}) => {
    const active = { activeTabKind: "browser", browserTabId: shown[0] ?? null };
    const nothing = { previewId: null, omniboxFocused: false, visibleAppPreviewIds: [] };
    tovane.focus.reportState({ ...active, ...nothing, visibleBrowserTabIds: shown, ...state });
  };
  // A hidden view still exists but has other bounds, so its x tells whether it is on screen.
  const onScreen = () => tabIds.filter((tabId) => pages.viewOf(tabId).getBounds().x === place.x);
  return { ...serving, ...pages, shellWindow, tovane, window, report, onScreen };
}

// t1 is shown and hidden first to give it bounds, because a report brings in only pages that have
// them.
test("one page comes in the place of another at once, with the keyboard, and no third is touched", async () => {
  const { host, show, run, report, onScreen, viewOf } = await openPages(30);
  await show("t1");
  await run("lifecycle.hide", "t1");
  await show("t0");
  report(["t0"]);
  viewOf("t0").page.focus();
  // Cleared so that the counts below cover a single switch: one `setBounds` for the page that
  // comes and one for the page that goes. Touching any of the other 28 would raise the number.
  host.calls.length = 0;
  report(["t1"]);
  expect(onScreen()).toEqual(["t1"]);
  expect(argumentsOf(host, "setBounds")).toHaveLength(2);
  expect(host.windows.focusedPage()).toBe(viewOf("t1").page);
  expect(argumentsOf(host, "focus")).toHaveLength(1);
  // The last change is number 19, and 19 % 2 is 1, so t1 ends up on screen. The clock never
  // advances: when a page comes in, the others are hidden at once.
  for (let change = 0; change < 20; change++) report([`t${change % 2}`]);
  expect(onScreen()).toEqual(["t1"]);
});

// With no page coming in, hiding waits for a timer. The second report cancels it, so t0 outlasts
// the first advance; the third report is left to run out.
test("what else the client shows comes before a page that it has forgotten goes", async () => {
  const { host, show, report, onScreen, suspend } = await openPages(3);
  await show("t0");
  report([], { activeTabKind: "thread" });
  expect(onScreen()).toEqual(["t0"]);
  report(["t0"]);
  host.clock.advance(1000);
  expect(onScreen()).toEqual(["t0"]);
  report([], { activeTabKind: "thread" });
  host.clock.advance(1000);
  expect(onScreen()).toEqual([]);

  // One without a place has never been shown.
  suspend({ source: "shell-modal", suspended: true });
  // t1 is open but has no bounds, so the report passes over it, and only t0 appears once the
  // suspension ends.
  report(["t0", "t1"]);
  expect(onScreen()).toEqual([]);
  suspend({ source: "shell-modal", suspended: false });
  expect(onScreen()).toEqual(["t0"]);
  // Something may cover the active one, which the client sees to.
  report([], { browserTabId: "t0" });
  host.clock.advance(1000);
  expect(onScreen()).toEqual(["t0"]);
});

test("a preview that the client has forgotten goes, and comes back with its tab", async () => {
  const { host, shellWindow, report } = await openPages(0);
  const { appTabs } = shellWindow;
  appTabs.createView({ tabId: "board" });
  appTabs.resize("board", place);
  appTabs.showView("board");
  report([], { activeTabKind: "thread" });
  host.clock.advance(1000);
  expect([...appTabs.visibleTabIds]).toEqual([]);
  // Naming the preview again is enough: it was remembered when it was hidden, and returns without
  // waiting for the clock.
  report([], { activeTabKind: "app", visibleAppPreviewIds: ["board"] });
  expect([...appTabs.visibleTabIds]).toEqual(["board"]);
});
