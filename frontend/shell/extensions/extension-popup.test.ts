// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import { pagesOf } from "../browser/testing.ts";
import { servingShell } from "../testing.ts";
import { ExtensionPopup, placeOf } from "./extension-popup.ts";
import type { PopupWord } from "./popup-scripts.ts";

const button = { x: 600, y: 50, width: 28, height: 28 };
const window = { width: 800, height: 500 };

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
  const openPopup = () => {
    const closed: string[] = [];
    const popup = new ExtensionPopup(shell, {
      placement: shell.browser.placements.placementFor("tab"),
      extension: { extensionId: "a" } as InstalledExtension,
      url: "chrome-extension://a/popup.html",
      anchor: button,
      onClose: () => closed.push("closed"),
    });
    const page = host.windows.pages().findLast(({ role }) => role === "extension");
    const tell = (word: PopupWord) => page && host.fire(page, "told", JSON.stringify(word));
    const size = (width: number, height: number) =>
      tell({ type: "size", width, height, isCanvasDark: false });
    const view = () => shellWindow.window.content.children.find((one) => one.page === page);
    return { popup, closed, page, tell, size, view };
  };

  const first = openPopup();
  expect(first.view()).toBeUndefined();
  first.size(300, 200);
  first.size(300, 240);
  expect(first.view()?.getBounds()).toMatchObject({ width: 300, height: 240 });
  expect(host.windows.focusedPage()?.id).toBe(first.page?.id);
  first.tell({ type: "close" });
  expect([first.closed, first.page?.isDestroyed()]).toEqual([["closed"], true]);

  const second = openPopup();
  second.size(300, 0);
  expect(second.view()).toBeUndefined();
  host.clock.advance(1000);
  expect(second.view()).toBeDefined();
  host.fire(shellWindow.window.page, "mouse-down");
  expect([second.closed, second.page?.isDestroyed()]).toEqual([["closed"], true]);
});
