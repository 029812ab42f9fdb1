/*
 * Drives the real palette store, with its commands and list, against a faked session, database and
 * API, and checks what is listed, what runs and which keys are bound. Each test gets its page from
 * `startPalette`, which hands it over with the palette closed, the lazily imported code already
 * there and the clock faked. From then on a test opens the palette, types through `setQuery` and
 * reads the outcome from `listed`, `isOpen` or the spies. Time moves only when a test advances it,
 * which makes the delays of the search exact.
 */
import { when } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import { AdblockStore } from "../../browser/adblock/adblock-store.ts";
import { threadTabConfig } from "../../conversation/thread/tab/thread-tab-config.ts";
import { normalizeShortcutKey } from "../../ground/shortcuts/shortcut-keys.ts";
import { replaceMembers } from "../../testing.ts";
import { fileConfig, startPanes } from "../panes/testing.ts";
import type { PaletteAction } from "./palette-records.ts";

/**
 * The imports have to arrive before the timers are faked, so the palette is opened once and closed
 * again here: opening fetches the list, while `init` fetches the commands.
 */
async function startPalette({ isLoggedInAsUser = true } = {}) {
  /** When threads were looked for, and with which pattern. */
  const searches: [number, unknown][] = [];
  // Answers a query on threads with the same row whatever the pattern, which is why the lists in
  // the table below end in "Threads", "Budget". Filtering by pattern is not under test; the
  // pattern is only noted down.
  const getAll = vi.fn(async (sql: string, params: readonly unknown[] = []): Promise<SqlRow[]> => {
    if (!sql.includes("FROM threads")) return [];
    searches.push([performance.now(), params[2]]);
    return [{ id: "t", title: "Budget" }];
  });
  const agent = { id: "a", name: "Ada", description: "Keeps the books", enabled: true };
  const page = startPanes(undefined, {
    session: {
      activeSession: { type: "user", userId: "u", email: "" },
      user: { id: "u", email: "" },
      isLoggedIn: true,
      isLoggedInAsUser,
      isLoggedInAsComputer: !isLoggedInAsUser,
      requireAuth: () => true,
    },
    db: { getAll, watchRows: () => () => {} },
    api: { rpc: { get: async () => Response.json({ threads: [] }) } as never },
    agents: { agents: [agent, { ...agent, id: "b", enabled: false }] as never },
  });
  const { actions, browser, shortcut } = page.runtime;
  // Without an ad blocker store `browserSwitches` returns nothing, and the "adblock" case would
  // have no rows.
  replaceMembers(browser, { adblock: new AdblockStore(page.runtime, {} as BrowserBridge) });
  actions.init();
  actions.openFileSearch();
  await when(() => Boolean(actions.commands && actions.list));
  actions.closePalette();
  vi.useFakeTimers();
  // The store closes while the clock is still faked, so that nothing it has scheduled goes over to
  // the real one.
  onTestFinished(() => {
    actions.close();
    vi.useRealTimers();
  });
  return {
    ...page,
    actions,
    searches,
    // Flattens the rows to what is read from top to bottom: a section label comes before the row
    // that carries it, and a row without one adds only its own label.
    listed: () =>
      actions.viewModel.results.flatMap((row) => [row.sectionLabel ?? [], row.label].flat()),
    // The index stays 0 for whichever row is meant, so a test passes only if the store goes by the
    // id.
    select: (id: string) => actions.dispatch({ type: "select", index: 0, id }),
    // Presses count as made in a text field unless told otherwise, as they are while the palette
    // has the focus.
    press: (key: string, isInput = true) =>
      shortcut.dispatchShortcut(normalizeShortcutKey(key), isInput),
  };
}

/**
 * `onSelect` comes after `more`, so each command has a spy of its own that a caller cannot
 * replace.
 */
function command(id: string, more?: Partial<PaletteAction>) {
  return { id, label: id, iconName: "x", keywords: [], ...more, onSelect: vi.fn() };
}

// The cases cover upper case, spaces around the word, words spread over name and description
// ("Ada" and "Keeps the books"), and words found only among the keywords, as "environment" for
// Vault. The disabled agent has the same name and must not show up as a second "Ada".
test.each([
  ["PIN", ["pinned.txt", "Unpin tab", "Pinned", "pinned.txt", "Threads", "Budget"]],
  [" grep ", ["Global", "Search in files", "Threads", "Budget"]],
  ["ada books", ["Agents", "Ada", "Threads", "Budget"]],
  ["environment", ["Global", "Vault", "Threads", "Budget"]],
  ["adblock", ["Global", "Disable ad blocker", "Start adblock logging", "Threads", "Budget"]],
  ["relaunch", ["Global", "Check for updates", "Threads", "Budget"]],
])("lists for %j", async (query, rows) => {
  const { actions, panes, tabs, listed } = await startPalette();
  const tab = panes.navigation.openResource({ config: fileConfig("pinned.txt") });
  tabs.togglePin(tab?.id ?? "");
  actions.open();
  actions.setQuery(query);
  // Opening has already started a search, so the one for the typed text waits until 150 ms have
  // passed.
  await vi.advanceTimersByTimeAsync(150);
  expect(listed()).toEqual(rows);
});

// The tab's own commands come first, under its title. Once a new conversation lies over the chat,
// that section is gone and "Global" leads.
test("pins a chat in the sidebar, and offers nothing for one that a new conversation covers", async () => {
  const { actions, panes, listed, select } = await startPalette();
  panes.navigation.openResource({ config: threadTabConfig("t", "Budget") });
  actions.open();
  expect(listed().slice(0, 3)).toEqual(["Budget", "Pin to sidebar", "Global"]);
  select("pin-tab");
  expect(panes.sidebarPins.isThreadPromoted("t")).toBe(true);
  panes.chat.openNew();
  actions.open();
  expect(listed()[0]).toBe("Global");
});

// The texts are typed at 40, 80, 120, 160 and 200 ms. The search due at 150 takes "bud", the
// latest by then, and the one due at 300 takes "budgx"; "b", "bu" and "budg" are never searched
// for.
test("starts a search at once, then one in 150 ms, and one for the last text", async () => {
  const { actions, searches, listed } = await startPalette();
  const start = performance.now();
  actions.open();
  for (const query of ["b", "bu", "bud", "budg", "budgx"]) {
    await vi.advanceTimersByTimeAsync(40);
    actions.setQuery(query);
  }
  // What "bud" has found is not offered for another word.
  expect(listed()).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(searches.map(([at, pattern]) => [at - start, pattern])).toEqual([
    [0, undefined],
    [150, "%bud%"],
    [300, "%budgx%"],
  ]);
});

test("runs the row that was drawn, wherever it stands by now, and no other", async () => {
  const { actions, select } = await startPalette();
  const [first, second] = [command("first"), command("second")];
  actions.pushScope("test", [first, second]);
  actions.open();
  // An id that is not listed changes nothing, not even whether the palette is open.
  select("gone");
  expect(actions.isOpen).toBe(true);
  select("second");
  expect([first.onSelect.mock.calls.length, second.onSelect.mock.calls.length]).toEqual([0, 1]);
  expect(actions.isOpen).toBe(false);
});

// The columns are the text in the field, the text the Enter was pressed on, and whether a command
// runs. No time passes between typing and Enter, so only rows that need no search can be there; a
// closed palette is the sign that one ran.
test.each([
  ["a command", "vault", "vault", true],
  ["nothing that is still searched for", "budg", "budg", false],
  ["nothing of a list that has opened since", "vault", "language", false],
  ["nothing before anything is typed", "", "", false],
])("an Enter that is quicker than the list runs %s", async (_, query, typed, isRun) => {
  const { actions } = await startPalette();
  actions.open();
  actions.setQuery(query);
  actions.dispatch({ type: "run", query: typed });
  expect(actions.isOpen).toBe(!isRun);
});

// The three ends are a choice, a close by the user and a change of the scope key. Each must call
// exactly one of the two callbacks, once.
test("tells a picker either its choice or that there is none", async () => {
  const { actions, select, goTo } = await startPalette();
  const told: string[] = [];
  const picker = {
    options: [{ id: "de", label: "Deutsch" }],
    onSelect: (id: string) => told.push(id),
    onCancel: () => told.push("none"),
  };
  for (const end of [() => select("de"), () => actions.toggle(), () => goTo("another")]) {
    actions.openPicker(picker);
    end();
    expect(actions.isOpen).toBe(false);
  }
  expect(told).toEqual(["de", "none", "none"]);
});

test("binds the key of each command for as long as there is the command", async () => {
  const { actions, runtime, press } = await startPalette();
  actions.pushScope("test", [
    command("off", { shortcut: "mod+1", canExecute: () => false }),
    command("hidden", { shortcut: "mod+2", showInPalette: false }),
    command("arrow", { shortcut: "alt+ArrowUp" }),
  ]);
  runtime.shortcut.pushLayer("dialog", {});
  // In order: a command that cannot execute leaves its key alone, one hidden from the palette
  // still answers, and an arrow chord is left to the text field but taken outside it. The empty
  // dialog layer on top must not block these keys.
  const taken = [press("mod+1"), press("mod+2"), press("alt+arrowup"), press("alt+arrowup", false)];
  expect(taken).toEqual([false, true, false, true]);
  expect(runtime.shortcut.allShortcuts.map(({ name }) => name)).not.toContain("hidden");
  actions.popScope("test");
  expect(press("mod+2")).toBe(false);
});

// The second press of the search key must not toggle the palette shut; the key of Settings closes
// it and opens the settings.
test("a command's key closes the palette, unless the command is one of its modes", async () => {
  const { actions, runtime, press } = await startPalette();
  actions.open();
  press("mod+shift+f");
  press("mod+shift+f");
  expect([actions.isOpen, actions.mode]).toEqual([true, "files"]);
  press("mod+comma");
  expect([actions.isOpen, runtime.settings.isOpen]).toEqual([false, true]);
});

test("offers a computer only what needs no user", async () => {
  const { actions, listed, press } = await startPalette({ isLoggedInAsUser: false });
  actions.open();
  // The order is that of the program's commands, not that of the list of permitted ids.
  const ofComputer = ["New browser tab", "Check for updates", "Change Language", "Switch theme"];
  expect(listed()).toEqual(["Global", ...ofComputer]);
  expect(press("mod+comma")).toBe(false);
});
