// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { DraggedTab, TabAttachPayload } from "#shared/types/tab-drag.ts";
import { pagesOf } from "../browser/testing.ts";
import { followProgramEnd } from "../start/program-end.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";

/**
 * As long as the drag's own poll interval, so that one advance of the clock brings one look at the
 * pointer.
 */
const frameMs = 16;
const webTab = (id: string): DraggedTab => ({
  tovaneTabId: `tab ${id}`,
  tabType: "browser",
  tabConfig: { type: "browser", browserTabId: id, url: `https://${id}.example/` },
  browserTabId: id,
});
/**
 * Without a `sourceTabIndex` the tab has no known place in its strip, and on its return it falls
 * back to its position within the dragged group.
 */
const threadTab = (id: string, sourceTabIndex?: number): DraggedTab => ({
  tovaneTabId: `tab ${id}`,
  tabType: "thread",
  tabConfig: { type: "thread", threadId: id },
  sourceTabIndex,
});

/** Two windows side by side, of which the first has the tabs. */
async function openWindows({ userId = "anna", spaceId = "home" } = {}) {
  const serving = servingShell();
  const { host, shell } = serving;
  followProgramEnd(shell);
  // The listeners are added after the first flush, so `heard` holds only what reaches the page
  // from then on, in the order of arrival.
  const open = async (user: string, currentSpaceId: string | null, x: number) => {
    const bounds = { x, y: 100, width: 800, height: 600 };
    const opened = await serving.openWindow({ userId: user, currentSpaceId, bounds });
    opened.shellWindow.reveal();
    const { tabs } = opened.tovane;
    await tabs.flushPendingAttached();
    const heard: Heard = [];
    tabs.onGenericDetached((detached) => heard.push(["detached", detached]));
    tabs.onGenericAttached((payload) => heard.push(["attached", payload]));
    tabs.onDragHover((hover) => heard.push(["hover", hover]));
    tabs.onDragLeave(() => heard.push(["leave"]));
    tabs.onTearOffEnded(() => heard.push(["ended"]));
    return { ...opened, tabs, heard, names: () => heard.map(([name]) => name) };
  };
  const source = await open("anna", "home", 0);
  // The source spans x 0 to 800 and this one 900 to 1700, both from y 100 to 700. So (1000, 110)
  // is in the target's tab bar, while (500, 900) is below both windows.
  const target = await open(userId, spaceId || null, 900);
  // The order matters: the cursor is placed first, then the clock fires the poll, and `settle`
  // lets the promised answer arrive, upon which the drag looks for its target.
  const movePointer = async (x: number, y: number, isPressed = true) => {
    host.cursor = { x, y, isPressed };
    host.clock.advance(frameMs);
    await settle();
  };
  // Presses and lifts the tabs in one go. When the start is refused, that refusal is returned and
  // nothing is detached, so a test can compare either answer.
  const drag = async (...tabs: DraggedTab[]) => {
    const size = { compactWidth: 120, compactHeight: 30 };
    const started = await source.tabs.startDrag({ tabs, sourceSpaceId: "home", ...size });
    return started.ok ? source.tabs.detachDrag() : started;
  };
  return { ...serving, host, shell, source, target, movePointer, drag };
}

type Heard = [name: string, payload?: unknown][];

/**
 * Takes the first payload the window was given. The cast hides that there may be none, in which
 * case this is undefined.
 */
const payloadOf = ({ heard }: { heard: Heard }) =>
  heard.find(([name]) => name === "attached")?.[1] as TabAttachPayload;
const idsOf = ({ tabs }: TabAttachPayload) => tabs.map(({ tovaneTabId }) => tovaneTabId);

// The poll sees (500, 900), but the point told with the release decides: the new window's corner
// is (600 - 400, 240 - 40) = (200, 200). That point is inside the source window, yet too far below
// its tab bar to count as a drop there.
test("a tab that is dropped on the desktop gets a window there, which is offered it until it has it", async () => {
  const { shell, bridgeOf, source, movePointer, drag } = await openWindows();
  const { open, viewOf } = pagesOf(source);
  await open("a");
  const view = viewOf("a");
  expect(await drag(webTab("a"))).toEqual({ ok: true });
  await movePointer(500, 900);
  const dropped = await source.tabs.endDrag({ screenX: 600, screenY: 240 });
  expect(source.names()).toEqual(["detached", "ended"]);

  const opened = shell.registry.getAll().at(-1);
  if (!opened) throw new Error("No window was opened.");
  expect(dropped).toEqual({ ok: true, merged: false, targetWindowId: opened.id });
  expect(opened.window.getBounds()).toEqual({ x: 200, y: 200, width: 1200, height: 800 });
  expect([opened.currentSpaceId, shell.getAccountsRegistry().getUserForWindow(opened.id)]).toEqual([
    "home",
    "anna",
  ]);
  // The very same view has to turn up in the new window, which shows that the page was moved and
  // not loaded a second time.
  expect(opened.browserTabs.views.get("a")).toBe(view);
  const { tabs } = bridgeOf(opened.window.page).tovane;
  const offered = await tabs.flushPendingAttached();
  expect(offered).toMatchObject([
    { tabs: [{ tovaneTabId: "tab a", browserTabId: "a" }], targetPaneId: "work" },
  ]);
  // A flush does not use up the offer. Only the acknowledgement by id does, so a page that reloads
  // in between still gets its tabs.
  expect(await tabs.flushPendingAttached()).toEqual(offered);
  await tabs.ackPendingAttached({ pendingAttachId: offered[0]?.pendingAttachId ?? "" });
  expect(await tabs.flushPendingAttached()).toEqual([]);
});

// With the offsets of the test above, the corner would be at (1500, 990). It is pushed back to
// (720, 240), where a window of 1200 by 800 ends at x 1920 and y 1040.
test("a window for a tab that is dropped near the edge of the display lies on it as a whole", async () => {
  const { shell, source, movePointer, drag } = await openWindows();
  await drag(threadTab("a"));
  await movePointer(1900, 1030);
  await source.tabs.endDrag();
  expect(shell.registry.getAll().at(-1)?.window.getBounds()).toMatchObject({ x: 720, y: 240 });
});

test("a group goes to the pane that the other window names, with all that it takes along", async () => {
  const { host, source, target, movePointer } = await openWindows();
  const tabs = ["a", "b", "c"].map((id) => threadTab(id));
  const start = { tabs, sourceSpaceId: "home", compactWidth: 120, compactHeight: 30 };
  // The source has the focus to begin with, so that the check on the focused window below can only
  // pass if the drop moves it.
  source.shellWindow.window.focus();
  await source.tabs.startDrag(start);
  await source.tabs.detachDrag({ luggage: { "tab b": { draft: "Hello" } } });
  await movePointer(500, 400);
  // The pointer is over the body of the source and not at a tab bar, so there is no hovered window
  // whose pane could be named.
  expect(await target.tabs.setDragTarget({ paneId: "chat" })).toMatchObject({ ok: false });
  await movePointer(1000, 138);
  expect(target.heard).toEqual([
    ["hover", { paneId: "work", tabTitle: "Tab", tabFavicon: null, relX: 100, relY: 38 }],
  ]);
  // Only the hovered window may name a pane. The source calls here while the pointer is at the
  // target, and is turned away.
  expect(await source.tabs.setDragTarget({ paneId: "chat" })).toMatchObject({ ok: false });
  await target.tabs.setDragTarget({ paneId: "chat" });
  // Still the same window, so `findTarget` returns early and keeps the pane. On entering another
  // window it would be reset to "work".
  await movePointer(1010, 110);
  expect(target.heard.at(-1)).toMatchObject(["hover", { paneId: "chat" }]);

  const dropped = { ok: true, merged: true, targetWindowId: target.id };
  expect(await source.tabs.endDrag()).toEqual(dropped);
  // The tabs are handed over before the leave is sent, so the gap in the strip does not close
  // before they fill it.
  expect(target.names().slice(-2)).toEqual(["attached", "leave"]);
  expect(host.windows.focused()?.page).toBe(target.shellWindow.window.page);
  expect(source.names()).toEqual(["detached", "ended"]);
  const payload = payloadOf(target);
  expect([idsOf(payload), payload.targetPaneId]).toEqual([["tab a", "tab b", "tab c"], "chat"]);
  expect(payload.tabs[1]).toMatchObject({ luggage: { draft: "Hello" } });
  expect(await source.tabs.endDrag()).toEqual({ ok: false, error: "no active drag" });
  // Two polls in a row find the target and ask for a hidden preview, but the host is told once.
  expect(argumentsOf(host, "setVisible")).toEqual([[true], [false]]);
});

// The last column says whether the target takes the tab. Web pages may go anywhere, whereas a
// conversation stays with its account and space. A refused drop still answers `ok: true`, with
// `merged: false`, and the source gets its tabs back.
test.each([
  ["a web page into another account", "ben", "home", webTab("a"), true],
  ["a web page into another space", "anna", "work", webTab("a"), true],
  ["a conversation into another account", "ben", "home", threadTab("a"), false],
  ["a conversation into another space", "anna", "work", threadTab("a"), false],
  ["a conversation into an unknown space", "anna", "", threadTab("a"), false],
])("%s", async (_, userId, spaceId, tab, isTaken) => {
  const { source, target, movePointer, drag } = await openWindows({ userId, spaceId });
  const { open, viewOf } = pagesOf(source);
  await open("a");
  const { page } = viewOf("a");
  await drag(tab);
  await movePointer(1000, 110);
  expect(await source.tabs.endDrag()).toMatchObject({ ok: true, merged: isTaken });
  const crossUser = userId !== "anna";
  expect(payloadOf(isTaken ? target : source)).toMatchObject({
    tabs: [{ tovaneTabId: "tab a" }],
    targetPaneId: isTaken ? "work" : null,
    crossUser: isTaken && crossUser,
  });
  // Within one account the page moves along and lives on. Across accounts it is ended, and the
  // target gets just the tab's description.
  expect(page.isDestroyed()).toBe(isTaken && crossUser);
});

test("of windows that overlap, the one used last takes the tabs, and hides what lies below it", async () => {
  const { source, target, movePointer, drag } = await openWindows();
  target.window.setBounds({ x: 0, y: 100, width: 800, height: 600 });
  source.window.focus();
  await drag(threadTab("a"));
  await movePointer(300, 110);
  expect([source.heard.at(-1), target.heard]).toMatchObject([["hover", {}], []]);
  // The source's top is now at y 50, so y 110 is 60 below it and past its tab bar. The target's
  // bar begins at 100, but the source's body covers it, and neither window is hit.
  source.window.setBounds({ x: 0, y: 50, width: 800, height: 600 });
  await movePointer(300, 110);
  expect([source.heard.at(-1), target.heard]).toEqual([["leave"], []]);
});

test("tabs return to their places when the drag is given up, or their page loads anew", async () => {
  const { source, target, movePointer, drag } = await openWindows();
  await drag(threadTab("a", 0), threadTab("b", 2), threadTab("c"));
  await movePointer(1000, 110);
  await source.tabs.cancelDrag();
  expect(target.names()).toEqual(["hover", "leave"]);
  // The first two tabs go back to their indices 0 and 2. The third has none, so its position in
  // the group, 2, is used.
  expect(payloadOf(source)).toMatchObject({ targetPaneId: null, restoreInsertIndices: [0, 2, 2] });
  expect(source.names()).toEqual(["detached", "attached", "ended"]);
  // Clears the first offer. Otherwise the flush after the reload would bring it again beside the
  // one under test.
  await source.tabs.ackPendingAttached(payloadOf(source) as { pendingAttachId: string });

  await drag(threadTab("a", 1));
  source.window.page.reload();
  await settle();
  const restored = { tabs: [{ tovaneTabId: "tab a" }], restoreInsertIndices: [1] };
  expect(await source.tabs.flushPendingAttached()).toMatchObject([restored]);
});

test.each(["window", "program"])(
  "tabs in the user's hand outlast their window, and the next one when that %s ends at once",
  async (ending) => {
    const { host, shell, source, target, movePointer, drag } = await openWindows();
    const { open, viewOf } = pagesOf(source);
    await open("a");
    const { page } = viewOf("a");
    await drag(webTab("a"));
    await movePointer(300, 110);
    source.window.close();
    // The source is gone, so the target comes first, followed by the window that was opened for
    // the held tab. Nothing has been offered to the target yet.
    const [, opened, ...others] = shell.registry.getAll();
    expect([target.heard, others, page.isDestroyed()]).toEqual([[], [], false]);
    expect(shell.initialTabs.initialAttachedForWindow(opened?.id ?? "")).toHaveLength(1);
    // Nor do they go with one whose page has never loaded.
    if (ending === "window") opened?.window.close();
    else host.app.quit();
    const passedOn = { tabs: [{ tovaneTabId: "tab a" }], targetPaneId: null };
    expect(target.heard).toMatchObject([["attached", passedOn]]);
    // The page itself moves on when just the window closes. When the program quits, only the tab's
    // description is expected to reach the target.
    const hasPage = target.shellWindow.browserTabs.views.has("a") && !page.isDestroyed();
    expect(hasPage).toBe(ending === "window");
  },
);

test("a release that only the display sees ends the drag, and the next one brings its tabs back first", async () => {
  const { host, source, target, movePointer, drag } = await openWindows();
  await drag(threadTab("a"));
  await movePointer(1000, 110);
  await movePointer(1000, 110, false);
  // The release at (1000, 110) has ended the polling, so this later move no longer shifts the
  // drop, which goes to the target once the grace of 500 ms is over.
  await movePointer(500, 900, false);
  expect(source.names()).toEqual(["detached"]);
  host.clock.advance(500);
  expect(payloadOf(target)).toMatchObject({ tabs: [{ tovaneTabId: "tab a" }] });

  await drag(threadTab("b"));
  await drag(threadTab("c"));
  // Starting the third drag cleans up the second: "tab b" is attached again and its drag reported
  // as ended before "tab c" is detached.
  expect(source.names().slice(-4)).toEqual(["detached", "attached", "ended", "detached"]);
});

test("a group stays when one of its pages lies in another window", async () => {
  const { source, target, drag } = await openWindows();
  await pagesOf(source).open("a");
  await pagesOf(target).open("b");
  const refusal = { ok: false, error: "browser view not found" };
  // The drag's constructor throws for the page that is not in the source, so no drag comes about
  // and even the tab that could have moved stays.
  expect(await drag(webTab("a"), webTab("b"))).toEqual(refusal);
  expect(await drag()).toEqual({ ok: false, error: "no tabs" });
  expect(await source.tabs.detachDrag()).toEqual({ ok: false, error: "no active drag" });
  expect(source.heard).toEqual([]);
  // A tab that has not been opened since the program started goes by its address.
  expect(await drag(webTab("a"), webTab("c"))).toEqual({ ok: true });
});

test("the page's word counts where the display does not know the pointer", async () => {
  const { host, source, target, drag } = await openWindows();
  const moveInPage = async (screenX: number) => {
    source.tabs.moveDrag({ screenX, screenY: 110 });
    host.clock.advance(frameMs);
    await settle();
  };
  // With `isWithinWindows` set, the display's (300, 300) does not override the page's word, and
  // the target is hovered. Without it, the display's position wins and the target is left.
  host.cursor = { x: 300, y: 300, isWithinWindows: true };
  await drag(threadTab("a"));
  await moveInPage(1000);
  expect(target.names()).toEqual(["hover"]);
  // Else it may only be late.
  host.cursor = { x: 300, y: 300 };
  await moveInPage(1000);
  expect(target.names()).toEqual(["hover", "leave"]);
});
