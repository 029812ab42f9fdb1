// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { FocusReport } from "#shared/types/focus.ts";
import { argumentsOf, servingShell } from "../testing.ts";
import type { FocusOwnerKey } from "./window-focus-controller.ts";

/**
 * What follows the colon is the id that reports of the client use: `browserTabId: "site"` means
 * the owner `browserPage:site`.
 */
const panels = "popup:overlay";
const board = "appPreview:board";
const site = "browserPage:site";

/** A window with its panels and two views. A press in a page is its `focus`, as the shell has not asked for it. */
async function openWindow() {
  const { host, openWindow } = servingShell();
  const { shellWindow, window } = await openWindow();
  window.show();
  const { focusReconciler: reconciler } = shellWindow;
  // Read anew whenever `isShown` is called. A change here tells the reconciler nothing by itself,
  // so tests call `reapply` after it where the reconciler has to notice.
  const hidden = new Set<string>();
  const onPress = vi.fn();
  const add = (ownerKey: FocusOwnerKey) => {
    const { page } = host.windows.createView(window, { role: "guest" });
    reconciler.registerOwner(ownerKey, { page, isShown: () => !hidden.has(ownerKey), onPress });
    return page;
  };
  const pages = {
    tovaneApp: window.page,
    [panels]: add(panels),
    [board]: add(board),
    [site]: add(site),
  };
  // Fills in a whole report, so a field that a test leaves out is reset and not kept from the last
  // one. The high `pressCount` makes a report newer than any press in these tests, unless a test
  // sets its own.
  const report = (state: Partial<FocusReport>) => {
    const nothing = { activeTabKind: null, browserTabId: null, previewId: null };
    const unseen = { visibleBrowserTabIds: [], visibleAppPreviewIds: [], pressCount: 1000 };
    reconciler.setRendererState({ ...nothing, ...unseen, omniboxFocused: false, ...state });
  };
  // Compares the page that really has the keyboard with what the reconciler believes, so every
  // call also checks that the two agree. It knows the pages from above only; for others, tests ask
  // `focusedPage` directly.
  const owner = () => {
    const focused = host.windows.focusedPage();
    const known = Object.entries(pages).find(([, page]) => page === focused);
    expect(known?.[0]).toBe(reconciler.ownerKey);
    return known?.[0];
  };
  // Counts from the start of the test, so what a single step costs is the difference from an
  // earlier count.
  const moves = () => argumentsOf(host, "focus").length;
  return { host, window, reconciler, pages, hidden, onPress, report, owner, moves };
}

const showsBoard = { activeTabKind: "app", previewId: "board" };
const showsSite = { activeTabKind: "browser", browserTabId: "site" };

test("who writes in the client stays there, whatever comes to the front", async () => {
  const { report, owner, moves } = await openWindow();
  for (const shown of [showsBoard, showsSite, { activeTabKind: "thread" }]) report(shown);
  expect([owner(), moves()]).toEqual(["tovaneApp", 0]);
});

test("from a view the keyboard follows the active tab, and equal reports cost nothing", async () => {
  const { pages, report, owner, moves } = await openWindow();
  report({ activeTabKind: "thread" });
  pages[board].focus();
  report({ activeTabKind: "new" });
  expect(owner()).toBe(board);
  report(showsBoard);
  const before = moves();
  // Each report is a new object with equal fields, so it has to be compared by its values.
  for (let times = 0; times < 100; times++) report({ ...showsBoard });
  expect([owner(), moves() - before]).toEqual([board, 0]);

  report(showsSite);
  expect(owner()).toBe(site);
  // No view is registered for this preview, so the client holds the keyboard instead of the site
  // that is no longer active.
  report({ activeTabKind: "app", previewId: "not there yet" });
  expect(owner()).toBe("tovaneApp");
});

test("a field for addresses is focused once more when it gets the keyboard", async () => {
  const { host, pages, report, owner } = await openWindow();
  pages[site].focus();
  report(showsSite);
  // The second report repeats the first, and only the change is worth a message.
  for (let times = 0; times < 2; times++) report({ ...showsSite, omniboxFocused: true });
  expect(owner()).toBe("tovaneApp");
  expect(argumentsOf(host, "send").slice(1)).toEqual([["tovane:focus-omnibox", "site"]]);
});

test("a report from before a press in a view takes the keyboard from nobody there", async () => {
  const { pages, report, owner } = await openWindow();
  report({ ...showsSite, pressCount: 0 });
  pages[site].focus();
  // The index serves as `pressCount`. With 0 the client has not yet heard of the one press in the
  // site, so its turn to the thread moves nothing. With 1 it has, and the same turn takes the
  // keyboard along.
  for (const [pressCount, last] of [site, "tovaneApp"].entries()) {
    report({ ...showsSite, pressCount });
    report({ activeTabKind: "thread", pressCount });
    expect(owner()).toBe(last);
  }
});

const told = (host: Parameters<typeof argumentsOf>[0]) =>
  argumentsOf(host, "send").flatMap(([channel, told]) => {
    // Taken apart before the channel is checked. Messages of other channels may carry a plain
    // string, which just yields two undefined fields, but one without any content would throw
    // here.
    const { view, isComing } = told as { view: string; isComing: boolean };
    return channel === "focus:view" ? [{ view, isComing }] : [];
  });

test("what is typed before a page has come is for that", async () => {
  const { host, pages, reconciler, report, owner } = await openWindow();
  report(showsSite);
  pages[site].focus();
  // No view exists for "next" yet. The client takes the keys meanwhile and is told for which view
  // they are, with `isComing` set.
  report({ ...showsSite, browserTabId: "next" });
  expect([owner(), told(host).at(-1)]).toEqual([
    "tovaneApp",
    { view: "browserPage:next", isComing: true },
  ]);
  expect(reconciler.writeOn("browserPage:next")).toBe(true);
});

test("an app that was dragged here gets the keyboard once it is made", async () => {
  const { host, window, reconciler, report } = await openWindow();
  const app = "appPreview:dragged";
  // Refused as long as no report names the app as active. After that report the answer is true
  // even before the view exists, and the keyboard moves once it is registered and shown.
  expect(reconciler.writeOn(app)).toBe(false);
  report({ activeTabKind: "app", previewId: "dragged" });
  expect(reconciler.writeOn(app)).toBe(true);
  const { page } = host.windows.createView(window, { role: "guest" });
  reconciler.registerOwner(app, { page });
  reconciler.reapply("view-shown");
  expect(host.windows.focusedPage()).toBe(page);
});

test("who has pressed something in the client writes on in the view, or in that which shows now", async () => {
  const { host, pages, hidden, reconciler, report, owner } = await openWindow();
  report(showsBoard);
  // Panels are no place to write on, so the active tab gets the keyboard. Further down, `site`
  // gets it though the board is the active one, because a view that is asked for and shown comes
  // first.
  expect(reconciler.writeOn(panels)).toBe(true);
  expect(owner()).toBe(board);
  pages[site].focus();
  pages.tovaneApp.focus();
  expect([reconciler.writeOn(site), owner()]).toEqual([true, site]);
  expect(told(host)).toEqual([board, site, site].map((view) => ({ view, isComing: false })));

  pages.tovaneApp.focus();
  hidden.add(site);
  // The site is hidden, so the board as the active tab stands in for it. With both hidden the
  // answer is false, and that request is not kept: when the views show again, the client still has
  // the keyboard.
  expect([reconciler.writeOn(site), owner()]).toEqual([true, board]);
  pages.tovaneApp.focus();
  hidden.add(board);
  expect(reconciler.writeOn(site)).toBe(false);
  hidden.clear();
  reconciler.reapply("view-shown");
  expect(owner()).toBe("tovaneApp");
});

test("the address field takes the keyboard from a panel that stays open", async () => {
  const { pages, reconciler, report, owner } = await openWindow();
  pages[site].focus();
  report(showsSite);
  reconciler.notifyPopupsChanged(panels);
  expect(owner()).toBe(panels);
  report({ ...showsSite, omniboxFocused: true });
  expect(owner()).toBe("tovaneApp");
});

test("panels give the keyboard back to where the user works by then", async () => {
  const { pages, reconciler, report, owner } = await openWindow();
  report(showsBoard);
  pages[board].focus();
  reconciler.notifyPopupsChanged(panels);
  expect(owner()).toBe(panels);
  reconciler.notifyPopupsChanged(null);
  expect(owner()).toBe(board);

  // The panel opens over the board, but the active tab changes beneath it. On closing, the
  // keyboard goes to the site and not back to where it came from.
  reconciler.notifyPopupsChanged(panels);
  report(showsSite);
  expect(owner()).toBe(panels);
  reconciler.notifyPopupsChanged(null);
  expect(owner()).toBe(site);

  // The panel does not cover that page.
  reconciler.notifyPopupsChanged(panels);
  pages.tovaneApp.focus();
  reconciler.notifyPopupsChanged(null);
  expect(owner()).toBe("tovaneApp");
});

test.each([
  ["has opened nothing", false, board],
  ["has opened a field in the client", true, "tovaneApp"],
])("after a key of the program that %s", async (_, isTaken, last) => {
  const { pages, reconciler, report, owner } = await openWindow();
  report(showsBoard);
  pages[board].focus();
  reconciler.lendToClient();
  expect(owner()).toBe("tovaneApp");
  // Ends what `lendToClient` began: false gives the keyboard back to the view, true leaves it in
  // the client.
  reconciler.settle(isTaken);
  expect(owner()).toBe(last);
});

test("a key of a view leads to the client also when nobody has told that the view has the keyboard", async () => {
  const { reconciler, moves } = await openWindow();
  const movesBefore = moves();
  // The reconciler takes the client for the owner already, yet it must ask the host once more, as
  // a view may have the keyboard without its knowledge.
  reconciler.lendToClient();
  expect(moves()).toBe(movesBefore + 1);
});

test("a key that opens a panel leaves no trace once that has closed", async () => {
  const { pages, reconciler, owner } = await openWindow();
  pages[board].focus();
  reconciler.lendToClient();
  reconciler.notifyPopupsChanged(panels);
  // Settled while the panel is open, so the keyboard stays there. The client was only a stop on
  // the way, and closing the panel leads back to the board.
  reconciler.settle(true);
  expect(owner()).toBe(panels);
  reconciler.notifyPopupsChanged(null);
  expect(owner()).toBe(board);
});

test("who writes in a view goes on there while the client loads anew, which then hears of it", async () => {
  const { host, hidden, onPress, pages, reconciler, report, owner, moves } = await openWindow();
  // Has to keep this order. The press comes before `mockClear`, as it calls `onPress` too, and
  // `noteReload` before the view is told as hidden, since a hidden view otherwise loses the
  // keyboard to the client.
  const reload = () => {
    hidden.clear();
    report(showsBoard);
    pages[board].focus();
    onPress.mockClear();
    hidden.add(board);
    reconciler.noteReload();
    reconciler.reapply("view-hidden");
    report({});
    expect(owner()).toBe(board);
  };
  reload();
  const before = moves();
  // The thread is active, but the board is among the visible previews, so its user may go on.
  // `onPress` waits until the view is really shown, then comes once, without any further move of
  // the keyboard.
  report({ activeTabKind: "thread", visibleAppPreviewIds: ["board"] });
  expect([owner(), onPress.mock.calls]).toEqual([board, []]);
  hidden.clear();
  reconciler.reapply("view-shown");
  expect([owner(), moves() - before, onPress.mock.calls]).toEqual([board, 0, [[]]]);
  expect(told(host).at(-1)).toEqual({ view: board, isComing: false });

  // Nobody goes on in what the client does not show again.
  const ends = [
    () => report({ activeTabKind: "thread" }),
    () => reconciler.settle(true),
    () => reconciler.leaveUnseen(),
  ];
  for (const end of ends) {
    reload();
    end();
    expect(owner()).toBe("tovaneApp");
  }
});

test("no key goes to a view that is out of sight, or gone", async () => {
  const { host, window, pages, hidden, reconciler, report, owner } = await openWindow();
  pages[board].focus();
  // The view is hidden while the window is in the background. Coming back, the window must not
  // give the keys to the page that had them before.
  window.blur();
  hidden.add(board);
  reconciler.reapply("view-hidden");
  window.focus();
  expect(owner()).toBe("tovaneApp");
  hidden.clear();
  reconciler.reapply("view-shown");
  expect(owner()).toBe(board);

  hidden.add(board);
  reconciler.reapply("view-hidden");
  // A press in the client while the board is hidden ends its claim: shown again, it no longer gets
  // the keyboard back as it did above.
  host.fire(pages.tovaneApp, "mouse-down");
  hidden.clear();
  reconciler.reapply("view-shown");
  expect(owner()).toBe("tovaneApp");

  report(showsSite);
  pages[site].focus();
  pages[site].close();
  expect(owner()).toBe("tovaneApp");
});

test("the popup of an extension has the keyboard until the user turns to something else", async () => {
  const { host, window, reconciler, pages, report, owner } = await openWindow();
  const open = () => {
    const popup = { page: host.windows.createView(window, { role: "guest" }).page, isOpen: true };
    // Must not run before `openExtensionPopup` has returned, as `end` has no value until then.
    const end = reconciler.openExtensionPopup(popup.page, "site", () => {
      popup.isOpen = false;
      end();
    });
    expect(host.windows.focusedPage()).toBe(popup.page);
    // A function, because the spread would copy the flag as it is now and miss the later change.
    return { ...popup, isOpen: () => popup.isOpen, end };
  };
  report({ ...showsSite, omniboxFocused: true });
  const first = open();
  report(showsSite);
  // None of these steps closes the popup: the address field losing the focus, work in the tab it
  // belongs to, a press in the popup itself and a panel above it. The panel only borrows the
  // keyboard.
  reconciler.workIn(site);
  host.fire(first.page, "mouse-down");
  reconciler.notifyPopupsChanged(panels);
  expect(owner()).toBe(panels);
  reconciler.notifyPopupsChanged(null);
  expect([first.isOpen(), host.windows.focusedPage()]).toEqual([true, first.page]);
  first.end();
  expect(owner()).toBe(site);

  const turns = [
    () => host.fire(pages[board], "mouse-down"),
    () => report(showsBoard),
    () => reconciler.noteReload(),
  ];
  for (const turn of turns) {
    report(showsSite);
    const popup = open();
    turn();
    expect(popup.isOpen()).toBe(false);
  }

  report(showsSite);
  const last = open();
  // A key lends the keyboard away from the popup as from a view. Settled with false it returns to
  // the popup, and with true the client keeps it and the popup closes.
  reconciler.lendToClient();
  expect(owner()).toBe("tovaneApp");
  reconciler.settle(false);
  expect(host.windows.focusedPage()).toBe(last.page);
  reconciler.lendToClient();
  reconciler.settle(true);
  expect(last.isOpen()).toBe(false);
});
