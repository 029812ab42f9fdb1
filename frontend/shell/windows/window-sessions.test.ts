/*
 * Runs the shell on a host and a clock that the tests move by hand, to check which windows one run
 * of the program leaves for the next. A test ends a run, or just abandons it, and calls `start`
 * again: the files in a shared temporary directory carry windows and accounts over. Moves and
 * newly opened windows reach the disk once the clock has advanced by the debounce of 1000 ms,
 * while a quit or a closed window writes at once. Some tests write the list themselves and look at
 * what opens from it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { followProgramEnd } from "../start/program-end.ts";
import { printedLines, servingShell, settle } from "../testing.ts";

/**
 * New for each test, and shared by the starts within one.
 */
let machine = "";

beforeEach(() => {
  machine = mkdtempSync(join(tmpdir(), "windows-"));
  onTestFinished(() => rmSync(machine, { recursive: true }));
});

/** A start of the program on the same machine. */
function start(platform = "linux", variables = {}) {
  const { host, shell } = servingShell({ variables: { TOVANE_HOME: machine, ...variables } });
  host.app.setUserDataPath(join(machine, "data"));
  Object.assign(shell.environment, { platform });
  followProgramEnd(shell);
  const file = shell.appData.global.windowSessionsFile();
  // Flattens each window to its id, bounds and user, so that one expectation covers what returned
  // and in which order.
  const open = () => {
    shell.windowSessions.openSavedWindows();
    const accounts = shell.getAccountsRegistry();
    return shell.registry.getAll().map(({ id, window }) => ({
      id,
      ...window.getBounds(),
      user: accounts.getUserForWindow(id),
    }));
  };
  const savedIds = () => JSON.parse(readFileSync(file, "utf8")).map(({ id }: { id: string }) => id);
  return { host, shell, file, open, savedIds };
}

function signIn({ shell }: ReturnType<typeof start>, ...users: string[]) {
  for (const id of users) shell.getAccountsRegistry().add({ id, email: id, addedAt: 1 }, "token");
}

test("all windows return with their ids, places and users, whichever way the program ends", () => {
  const first = start();
  signIn(first, "anna", "ben");
  expect(first.open()).toMatchObject([{ id: "first", user: null }]);
  const bounds = { x: 300, y: 100, width: 1000, height: 700 };
  first.shell.openWindow({ id: "second", bounds, userId: "ben" });
  first.shell.openWindow({ id: "third", userId: "anna" });
  // The opened windows have only scheduled a save. Without this second there would be no list for
  // the next start to read.
  first.host.clock.advance(1000);
  // Nothing of it is closed: this program was killed.

  const second = start();
  expect(second.open()).toMatchObject([
    { id: "first", user: null },
    { id: "second", ...bounds, user: "ben" },
    { id: "third", user: "anna" },
  ]);
  // The window of a removed account passes to the one that is left, so `second` comes back with
  // anna below. `third` closes before the quit and stays away, while those that the quit itself
  // closes return.
  second.shell.getAccountsRegistry().remove("ben");
  second.shell.registry.windows.get("third")?.close();
  second.host.app.quit();
  const left = start().open();
  expect(left).toMatchObject([{ id: "first" }, { id: "second", ...bounds, user: "anna" }]);
});

test("an automated run has one window, and the next usual start all that were open", () => {
  const usual = start();
  usual.open();
  usual.shell.openWindow({ id: "second" });
  usual.host.app.quit();

  const automated = start("linux", { TOVANE_E2E: "1" });
  expect(automated.open()).toHaveLength(1);
  expect(automated.shell.windowSessions.unopenedIds).toEqual(["first", "second"]);
  // A usual run would write its list at both of these moments. `saveSessions` returns early in an
  // automated one, so `first` and `second` are still there for the start after it.
  automated.host.clock.advance(1000);
  automated.host.app.quit();
  expect(start().open()).toMatchObject([{ id: "first" }, { id: "second" }]);
});

test("the window that closes last returns from where it was, by itself", () => {
  const { host, shell, file, open, savedIds } = start("darwin");
  open();
  const other = shell.openWindow({ id: "other" });
  host.clock.advance(1000);
  shell.registry.windows.get("first")?.window.close();
  expect(savedIds()).toEqual(["other"]);
  // The move leaves a save waiting, and the close event runs it at once because this is the last
  // window. At the closed event the registry is empty, and an empty list is not written, so x
  // stays 50 in the file.
  other.window.setPosition(50, 60);
  other.window.close();
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject([
    { id: "other", bounds: { x: 50 } },
  ]);

  host.fire(host.app, "activate");
  expect(shell.registry.getAll()).toEqual([]);
  host.app.whenReady();
  host.fire(host.app, "activate");
  // The window that the call before has opened is enough: a second one must not appear.
  host.fire(host.app, "activate");
  expect(shell.registry.getAll().map(({ id }) => id)).toEqual(["other"]);
});

test("a maximised window returns maximised, and then goes back to its own size", () => {
  const first = start();
  first.open();
  const own = { x: 300, y: 100, width: 1000, height: 700 };
  const [shellWindow] = first.shell.registry.getAll();
  shellWindow?.reveal();
  shellWindow?.window.setBounds(own);
  // The save notes the window's own bounds, which it does only while the window is not maximised.
  // Without it, the list would hold the bounds from when the window was made.
  first.host.clock.advance(1000);
  shellWindow?.window.maximize();
  first.host.app.quit();

  // A program that ends before it has shown anything changes nothing.
  const second = start();
  second.open();
  // The window was not revealed, so it isn't maximised yet. The save takes `isMaximized` from the
  // options instead, and the list keeps it.
  second.host.app.quit();

  const { shell, open } = start();
  expect(open()).toMatchObject([own]);
  const [returned] = shell.registry.getAll();
  returned?.reveal();
  expect(returned?.window.isMaximized()).toBe(true);
  returned?.window.unmaximize();
  expect(returned?.window.getBounds()).toEqual(own);
});

test("a maximised window that has moved to another display returns there", () => {
  const { host, open, shell } = start();
  const workArea = { x: 3000, y: 50, width: 1000, height: 800 };
  host.displays.push({ bounds: workArea, workArea });
  open();
  const [shellWindow] = shell.registry.getAll();
  shellWindow?.reveal();
  const bounds = { x: 300, y: 100, width: 900, height: 700 };
  shellWindow?.window.setBounds(bounds);
  host.clock.advance(1000);
  shellWindow?.window.maximize();
  shellWindow?.window.setBounds(workArea);
  // The bounds shift by the distance between the two work areas: 300 + 3000 = 3300 and 100 + 50 =
  // 150. The size stays, though 3300 + 900 passes the display's right edge at 4000.
  expect(shell.windowSessions.collectSessions()).toMatchObject([
    { isMaximized: true, bounds: { ...bounds, x: 3300, y: 150 } },
  ]);
});

test("many moves are written once", () => {
  const { host, shell, file, open } = start();
  open();
  host.clock.advance(1000);
  const before = readFileSync(file, "utf8");
  const window = shell.registry.getFocusedWindow();
  for (let x = 0; x < 100; x++) {
    window?.setPosition(x, 0);
    // Less than the debounce, so each move cancels the save of the one before: ten seconds go by
    // without a write. The last move then needs only 900 ms more.
    host.clock.advance(100);
    expect(readFileSync(file, "utf8")).toBe(before);
  }
  host.clock.advance(900);
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject([{ bounds: { x: 99, y: 0 } }]);
});

test("what is no window in the list costs no other, and without a list there is a first window", () => {
  // A numeric width is all that `loadSessions` asks of the bounds.
  const size = { width: 1200 };
  const saved = [
    { id: "a", bounds: size },
    { id: 1, bounds: {} },
    { bounds: size },
    null,
    { id: "b", bounds: size },
  ];
  for (const [text, ids] of [
    [JSON.stringify(saved), ["a", "b"]],
    ['[{"id": "a", "bou', ["first"]],
    ['{"id": "a"}', ["first"]],
  ] as const) {
    const { file, open } = start();
    writeFileSync(file, text);
    expect(open().map(({ id }) => id)).toEqual(ids);
  }
});

test("a list that can't be written is told of, and the windows go on", () => {
  const lines = printedLines();
  const { host, file, open } = start();
  open();
  // A plain file takes the place of the folder while the save is still waiting, so the write must
  // fail.
  rmSync(join(file, ".."), { recursive: true });
  writeFileSync(join(file, ".."), "");
  host.clock.advance(1000);
  expect(lines).toEqual([expect.stringMatching(/^\[window-session\] Save failed: /)]);
});

test("tabs that a window has not taken when the program ends wait for it at the next start", () => {
  const first = start();
  signIn(first, "anna");
  const opened = first.shell.openWindow({ id: "new", userId: "anna", currentSpaceId: "home" });
  const page = { type: "browser", url: "https://a.example/" } as const;
  const luggage = { text: "half a word" };
  first.shell.initialTabs.handOver(opened, {
    tabs: [
      { config: page, luggage },
      { config: { ...page, incognito: true }, luggage },
    ],
    targetPaneId: "work",
    sourceSpaceId: "home",
  });
  first.host.app.quit();

  const second = start();
  second.open();
  expect(second.shell.registry.windows.get("new")?.currentSpaceId).toBe("home");
  const [offered] = second.shell.initialTabs.initialAttachedForWindow("new");
  // The incognito tab and the luggage are not stored. The tabs come back only because anna's
  // account is still known at this start.
  expect(offered?.tabs).toEqual([{ config: page }]);
});

test("a window whose display is gone, or whose head is out of reach, lies on one", () => {
  const { file, open } = start();
  const size = { width: 1000, height: 700 };
  const places = [
    [2500, 100],
    [-950, 100],
    [100, 1060],
    [1800, 100],
    [-800, 600],
  ];
  const saved = places.map(([x, y], id) => ({ id: `${id}`, bounds: { x, y, ...size } }));
  const fromLargerDisplay = { x: 200, y: 100, width: 2400, height: 1000 };
  saved.push({ id: "large", bounds: fromLargerDisplay });
  writeFileSync(file, JSON.stringify(saved));
  // Windows that are pulled back from the right or from below end flush at 1920 and 1040: 920 +
  // 1000, 340 + 700, 40 + 1000. At -950 only 50 pixels showed, so that one moves to 0, while 120
  // at x 1800 and 200 at x -800 are enough to stay.
  expect(open().map(({ x, y }) => [x, y])).toEqual([
    [920, 100],
    [0, 100],
    [100, 340],
    [1800, 100],
    [-800, 600],
    [0, 40],
  ]);
});

test("the window used last shows first; the others load in turn, and leave it the keyboard", async () => {
  const { host, shell, file, open, savedIds } = start();
  const bounds = { width: 1000 };
  // The last in the list was used last, so `a` loads at once. The others wait for their successor
  // to show: b for a, c for b, d for c.
  writeFileSync(file, JSON.stringify(["d", "c", "b", "a"].map((id) => ({ id, bounds }))));
  open();
  const [d, c, b, a] = shell.registry.getAll();
  const loaded = async () => {
    // The waiting runs through promises, which must settle before the pages are counted.
    await settle();
    return shell.registry.getAll().filter(({ window }) => window.page.getURL()).length;
  };
  expect(await loaded()).toBe(1);
  // A window that takes long to start is not given up before it has begun.
  host.clock.advance(34_000);
  a?.reveal();
  expect(await loaded()).toBe(2);
  host.clock.advance(34_000);
  b?.window.close();
  c?.window.close();
  // A window that closes also resolves its `shown`, so the turn passes over b and c to d. The two
  // are now a and d.
  expect(await loaded()).toBe(2);
  d?.reveal();
  expect([a?.window.isFocused(), d?.window.isVisible()]).toEqual([true, true]);

  // Focus makes d the window used last, which moves it behind `a` in the list.
  d?.window.focus();
  host.clock.advance(1000);
  expect(savedIds()).toEqual(["a", "d"]);
});
