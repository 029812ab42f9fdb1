/*
 * Tests the tab menu and its actions, discussions, the switcher and the picture cache on strips
 * made by startStrip, in which a letter names a tab. Menu actions go through
 * runTabContextMenuAction, as a click would, and the strip is then read back as letters. The
 * picture tests replace takeScreenshot or fill the cache directly, so they need no camera.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { NativeMenuItem } from "../../../../types/menu.ts";
import { findMentionLinks } from "../../../../url/parse-mention-link.ts";
import { fileConfig, startStrip } from "../../panes/testing.ts";
import { runTabContextMenuAction, tabContextMenuItems } from "../tab-context-menu.ts";

/**
 * Flattens a menu to one line: a separator becomes a bar, and a submenu puts its own items, by the
 * same function, in brackets.
 */
const labels = (items: readonly NativeMenuItem[]): string =>
  items
    .map((item) => {
      if (item.type === "separator") return "|";
      return item.type === "submenu" ? `${item.label} (${labels(item.items)})` : item.label;
    })
    .join(", ");

test("the menu offers what fits the tab's place, kind and selection", async () => {
  const { runtime, tabs, id } = startStrip("A");
  const menu = (tabId: string, options = {}) =>
    labels(tabContextMenuItems(runtime, tabId, options));
  // A lone tab has no neighbours, so the entries for closing others are left out.
  expect(menu(id("A"))).toBe("Pin tab, Pin to sidebar, |, Close, |, Discuss with AI");
  const thread = tabs.openThread("t");
  tabs.pinTab(thread.id);
  expect(menu(thread.id)).toBe(
    "Unpin tab, Pin to sidebar, |, Close, Close Others, Close to the right, Close all, |, Copy name, Rename, Delete thread",
  );
  const page = tabs.openBrowserTab({ url: "https://a.test/" });
  const options = {
    canPin: false,
    canMoveBrowserTab: true,
    otherWindows: [{ id: "w", title: "" }],
  };
  expect(menu(page.id, options)).toBe(
    "Close, Close Others, Close to the left, Close all, |, Move tab to new window, Move tab to window (Tovane), |, Discuss with AI",
  );
  const moveBrowserTabToWindow = vi.fn();
  const move = () =>
    runTabContextMenuAction(runtime, page.id, "move-to-window:w", { moveBrowserTabToWindow });
  // Only the first move is refused. A page that may not be left must stay, so the window is never
  // asked to take it.
  const mayLeave = vi.spyOn(runtime.browser, "mayLeave").mockResolvedValueOnce(false);
  await move();
  expect(mayLeave).toHaveBeenCalledWith(page.browserTabId, true);
  expect(moveBrowserTabToWindow).not.toHaveBeenCalled();
  // The expectation inside runs at the moment of opening, which fixes the order: the view is
  // opened first, then handed over.
  const open = vi.fn(() => expect(moveBrowserTabToWindow).not.toHaveBeenCalled());
  const unseen = { open } as unknown as ReturnType<typeof runtime.browser.ensureBrowserTab>;
  vi.spyOn(runtime.browser, "ensureBrowserTab").mockReturnValueOnce(unseen);
  await move();
  expect(open).toHaveBeenCalledOnce();
  expect(moveBrowserTabToWindow).toHaveBeenCalledWith({
    tabId: page.browserTabId,
    targetWindowId: "w",
    luggage: { page: null, isDormant: false },
  });
  const toldError = vi.spyOn(runtime.toast, "error");
  // A move can fail by its answer as well as by a rejection; the user is told of it either way.
  moveBrowserTabToWindow.mockResolvedValueOnce({ ok: false, error: "tab not found in engine" });
  await move();
  expect(toldError).toHaveBeenCalledOnce();
  // The range runs from A to the active page and leaves out the pinned thread, so two tabs count
  // as selected.
  tabs.selectRange(id("A"));
  expect(menu(page.id)).toBe("Close 2 Tabs, Close Unselected, Close all");
});

// A selection counts only if the clicked tab is in it: with BC selected, closing B takes C along,
// but with AC selected B goes alone. The pin does not protect D from being closed.
test.each([
  ["close-left", "", "BCE"],
  ["close-right", "", "DAB"],
  ["close-others", "", "B"],
  ["close-others", "BC", "BC"],
  ["close", "BC", "DAE"],
  ["close", "AC", "DACE"],
  ["close-all", "", ""],
])("%s on B of DABCE, with '%s' selected, leaves '%s'", async (action, selected, left) => {
  const { runtime, tabs, id, strip } = startStrip("ABCDE");
  tabs.pinTab(id("D"));
  for (const letter of selected) tabs.toggleTabSelection(id(letter));
  await runTabContextMenuAction(runtime, id("B"), action);
  expect(strip()).toBe(left);
});

// The bracket in the file name would end a link's label early if it were not escaped, so the
// mention is parsed back to see that the name survives.
test("a discussion begins with a mention of the tab, beside it", async () => {
  const { runtime, panes, tabs } = startStrip("");
  const tab = panes.navigation.openResource({ config: fileConfig("docs/a].md") });
  await runtime.tabs.discussActiveTabWithAi();
  expect(findMentionLinks(panes.chat.draft?.input.text ?? "")).toMatchObject([
    { mention: { type: "tab", tabId: tab.id, label: "a].md" } },
  ]);
  expect([panes.activePaneId, panes.work.visible]).toEqual(["chat", true]);
  await expect(runtime.tabs.discussTabWithAi(tabs.openThread("t"))).rejects.toThrow("discussed");
});

test("the switcher goes round from the active tab, and activates only when it is let go", () => {
  const { runtime, tabs, id, active } = startStrip("ABC");
  const service = runtime.tabs;
  tabs.setActiveTab(id("A"));
  expect([1, 2, 3].map(() => service.cycleSwitcherFocus())).toEqual([..."BCA"].map(id));
  // The offset counts from active A at index 0, not from the focused tab. The remainder of -5 by 3
  // is -2, and the second from the end is B.
  expect(service.setSwitcherFocusOffset(-5)).toBe(id("B"));
  service.cancelSwitcherFocus();
  // Cancelling has dropped the old focus, so one step back from A wraps round to C, while A stays
  // active until the commit.
  expect([service.cycleSwitcherFocus("prev"), active()]).toEqual([id("C"), "A"]);
  service.commitSwitcherFocus();
  expect([service.switcherOpen, active()]).toEqual([false, "C"]);
});

test("a tab is photographed when it has come to rest, not too often, and only while it shows", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Only a browser has pictures.
  const cards = vi.spyOn(await import("./tab-pictures.ts"), "scaleToCard");
  cards.mockImplementation(async (snapshot) => snapshot);
  onTestFinished(() => cards.mockRestore());
  const { runtime, tabs, id } = startStrip("AB");
  const { snapshots } = runtime.tabs;
  const take = vi.fn(async (uri: string) => ({ uri, width: 4, height: 3, capturedAt: Date.now() }));
  runtime.tabs.takeScreenshot = take;
  runtime.tabs.init();
  onTestFinished(() => runtime.tabs.close());
  tabs.setActiveTab(id("A"));
  await vi.advanceTimersByTimeAsync(600);
  // The cache imports the scaling code only after the picture is taken, and fake timers do not
  // wait for an import.
  await vi.dynamicImportSettled();
  expect(take.mock.calls).toEqual([[id("A")]]);
  // Two seconds are within the three for which a picture counts as fresh, so capture answers the
  // kept one.
  vi.advanceTimersByTime(2000);
  const kept = await snapshots.capture(id("A"));
  expect([kept?.uri, await snapshots.capture(id("B"))]).toEqual([id("A"), null]);
  expect(take).toHaveBeenCalledTimes(1);

  take.mockRejectedValueOnce(new Error("gone"));
  await snapshots.refresh(id("A"));
  // The tab still shows when this begins but no longer when the picture arrives, so the result is
  // dropped. The failed attempt before it leaves the kept picture alone too.
  const late = snapshots.refresh(id("A"));
  tabs.setActiveTab(id("B"));
  await late;
  expect(take).toHaveBeenCalledTimes(3);
  expect(snapshots.get(id("A"))).toBe(kept);
});

// The first row meets the limit of 1000 entries. In the second the fiftieth picture brings the sum
// to 50,000,000, which is already too much, so 49 stay.
test.each([
  [1001, 10, 1000],
  [60, 1_000_000, 49],
])("of %i pictures of %i bytes the newest %i stay", (count, bytes, kept) => {
  const { snapshots } = startStrip("").runtime.tabs;
  const uri = "x".repeat(bytes);
  for (let at = 0; at < count; at++)
    snapshots.set(`${at}`, { uri, width: 1, height: 1, capturedAt: at });
  // The key is that of the newest picture that had to go: 0 in the first row, 10 in the second.
  expect([snapshots.count, snapshots.get(`${count - kept - 1}`)]).toEqual([kept, null]);
});
