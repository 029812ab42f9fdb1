// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import { pagesOf } from "../browser/testing.ts";
import { servingShell } from "../testing.ts";
import { ExtensionPopup, placeOf } from "./extension-popup.ts";
import type { PopupWord } from "./popup-scripts.ts";
import { pressExtensionAction } from "./press-action.ts";

/**
 * The right edge is at 628 and the bottom at 78, so with the gap of 4 a popup starts at y 82.
 */
const button = { x: 600, y: 50, width: 28, height: 28 };
const window = { width: 800, height: 500 };

// The first popup ends where the button does: 628 - 300 = 328. The second is cut to 800 - 8 = 792
// wide and 500 - 82 - 4 = 414 high, and its wished x of -164 is raised to 4. The third grows to 25
// by 25, so its x is 603.
test.each([
  ["below its button", { width: 300, height: 200 }, { x: 328, y: 82, width: 300, height: 200 }],
  [
    "as large as the window has room",
    { width: 900, height: 900 },
    { x: 4, width: 792, height: 414 },
  ],
  ["and never too small to be seen", { width: 0, height: 0 }, { x: 603, width: 25, height: 25 }],
])("a popup lies %s", (_, content, place) => {
  expect(placeOf(button, content, window)).toMatchObject(place);
});

test("a popup shows once its size is known, follows it, and goes with what the user turns to", async () => {
  const { host, shell, openWindow } = servingShell();
  const opened = await openWindow();
  const { shellWindow } = opened;
  opened.window.show();
  const pages = pagesOf(opened);
  await pages.open("tab");
  host.sessions
    .fromPartition("persist:profile")
    .handleScheme("chrome-extension", () => new Response("<p>Popup</p>"));
  // Opens a popup and returns handles to play its page: `tell` sends what the popup's script would
  // report, and `view` finds it among the window's children only once it is shown.
  const openPopup = () => {
    const closed: string[] = [];
    const popup = new ExtensionPopup(shell, {
      placement: shell.browser.placements.placementFor("tab"),
      extension: { extensionId: "a" } as InstalledExtension,
      url: "chrome-extension://a/popup.html",
      anchor: button,
      onShow() {},
      onClose: () => closed.push("closed"),
    });
    // The latest page with this role is taken, so that a second popup isn't confused with an
    // earlier one.
    const page = host.windows.pages().findLast(({ role }) => role === "extension-popup");
    const tell = (word: PopupWord) => page && host.fire(page, "told", JSON.stringify(word));
    const size = (width: number, height: number) =>
      tell({ type: "size", width, height, isCanvasDark: false });
    const view = () => shellWindow.window.content.children.find((one) => one.page === page);
    return { popup, closed, page, tell, size, view };
  };

  const first = openPopup();
  // The page exists and loads by now, but the window has no view of it until a size is told.
  expect(first.view()).toBeUndefined();
  first.size(300, 200);
  // The second size must resize the view in place, since the popup is already shown.
  first.size(300, 240);
  expect(first.view()?.getBounds()).toMatchObject({ width: 300, height: 240 });
  expect(host.windows.focusedPage()?.id).toBe(first.page?.id);
  expect(shell.registry.fromWebContents(first.page)).toBe(shellWindow);
  first.tell({ type: "close" });
  // A word from the page itself must both tell the owner, exactly once, and destroy the page.
  expect([first.closed, first.page?.isDestroyed()]).toEqual([["closed"], true]);

  const second = openPopup();
  // A height of 0 may mean that nothing is drawn yet, so the popup waits for the timer and shows
  // at its smallest size after that.
  second.size(300, 0);
  expect(second.view()).toBeUndefined();
  host.clock.advance(1000);
  expect(second.view()).toBeDefined();
  // A press in the window's own page means that the user has turned away.
  host.fire(shellWindow.window.page, "mouse-down");
  expect([second.closed, second.page?.isDestroyed()]).toEqual([["closed"], true]);
});

test("a double click opens one popup, and the next click closes it", async () => {
  const { host, shell, openWindow } = servingShell();
  const opened = await openWindow();
  await pagesOf(opened).open("tab");
  const url = "chrome-extension://a/popup.html";
  const { extensions } = shell.browser.engine;
  // The engine's answer is fixed to a popup, so this test is about the clicks alone.
  vi.spyOn(extensions, "handleActionClick").mockResolvedValue({
    ok: true,
    value: { popupUrl: url, opensPanel: false },
  });
  host.sessions
    .fromPartition("persist:profile")
    .handleScheme("chrome-extension", () => new Response("<p>Popup</p>"));
  const placement = shell.browser.placements.placementFor("tab");
  const extension = {
    browserExtensionId: "row",
    extensionId: "a",
    manifest: {},
  } as InstalledExtension;
  const click = () => {
    // As with a real mouse, the press reaches the page before the action does. That press may
    // already close an open popup, and the click must not open it again.
    host.fire(opened.window.page, "mouse-down");
    return pressExtensionAction(shell, placement, extension, button);
  };
  const popups = () => host.windows.pages().filter(({ role }) => role === "extension-popup");

  // Both clicks start before either has settled, which is where two popups could arise.
  await Promise.all([click(), click()]);
  expect(popups()).toHaveLength(1);
  const size: PopupWord = { type: "size", width: 300, height: 200, isCanvasDark: false };
  for (const page of popups()) host.fire(page, "told", JSON.stringify(size));
  await click();
  expect(popups()).toEqual([]);
  // With time gone by, the next click counts as a new one and opens the popup again.
  host.clock.advance(1000);
  await click();
  expect(popups()).toHaveLength(1);
});
