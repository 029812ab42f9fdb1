/*
 * Checks how the tabs of a window are ordered and shown in steps, and which changes wake a reader
 * of them. openBrowsers builds a panel over a fake database that merely records the watched
 * queries. deliver then plays the database by handing rows to the recorded watchers of one table.
 * The lists must be read once before that, or no watcher would be there to receive anything.
 */
import { autorun, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { testRuntime } from "../../testing.ts";
import { ComputerPanel } from "../panel/computer-panel.ts";
import { ComputerBrowsers } from "./computer-browsers.ts";

/** The browsers of the computer "office", and what delivers the rows of a table. */
async function openBrowsers(stores: Parameters<typeof testRuntime>[0] = {}) {
  const watches: { sql: string; onRows: OnRows }[] = [];
  const runtime = testRuntime({
    ...stores,
    db: {
      // Rows never come by themselves, and ending a watch does nothing. A test may replace this
      // function, as its own db is spread afterwards.
      watchRows(sql: string, _params: unknown, onRows: OnRows) {
        watches.push({ sql, onRows });
        return () => {};
      },
      ...(stores.db as object),
    },
    session: { user: { id: "anna", email: "" }, activeSession: null },
    space: { currentSpaceId: "home" },
  });
  const panel = new ComputerPanel(runtime);
  onTestFinished(() => {
    panel.close();
    runtime.computerSettings.close();
  });
  const browsers = new ComputerBrowsers(panel, "office");
  const deliver = (table: string, ...rows: SqlRow[]) =>
    runInAction(() => {
      // The space after the name keeps a table from matching another whose name merely begins the
      // same.
      for (const { sql, onRows } of watches) if (sql.includes(`FROM ${table} `)) onRows(rows);
    });
  // Tables are followed from the first reading on.
  const { rows } = panel;
  for (const group of [rows.profilesByComputer, rows.browserSessionsByProfile]) group.of("");
  for (const group of [rows.windowsBySession, rows.tabsBySession]) group.of("");
  // Lets work queued as microtasks by the first readings run, so that the watches are in place
  // before a test delivers rows.
  await Promise.resolve();
  return { browsers, deliver, panel, runtime };
}

const session = { id: "session", profile_id: "profile", url: null, protocol: null };
const window = { id: "window", session_id: "session", title: null };

function tabsOf(count: number): SqlRow[] {
  // They come in another order than that of the window.
  return Array.from({ length: count }, (_, at) => {
    // Counts down: three tabs come with the indexes 2, 1, 0, so a list that forgot to sort would
    // start with the wrong page.
    const index = count - 1 - at;
    const shared = { session_id: "session", window_id: "window", url: null, active: 0 };
    return { ...shared, id: `tab-${index}`, index, title: `Page ${index}` };
  });
}

test("a window shows ten of its tabs, and ten more with each step", async () => {
  const { browsers, deliver } = await openBrowsers();
  deliver("browser_tabs", ...tabsOf(23));
  const counts = [];
  for (let step = 0; step < 3; step++) {
    counts.push(browsers.visibleTabs(window).length);
    browsers.showMoreTabs(window);
  }
  // The third step would reach thirty, but there are only 23 tabs.
  expect(counts).toEqual([10, 20, 23]);
  expect(browsers.visibleTabs(window)[0]?.title).toBe("Page 0");
  // No tab is active here, so the window takes the title of the one with the lowest index.
  expect([browsers.hasTabs(session), browsers.windowTitle(window)]).toEqual([true, "Page 0"]);
});

test("a new title wakes nobody but who shows the tab", async () => {
  const { browsers, deliver } = await openBrowsers();
  const tabs = tabsOf(2000);
  deliver("browser_tabs", ...tabs);
  const draw = vi.fn();
  const stop = autorun(() => {
    browsers.visibleTabs(window);
    draw(browsers.windowTitle(window), browsers.tabCount(window), browsers.hasTabs(session));
  });
  onTestFinished(stop);
  const rename = (id: string) =>
    deliver("browser_tabs", ...tabs.map((tab) => (tab.id === id ? { ...tab, title: "New" } : tab)));
  rename("tab-10");
  // The one call is the first run of the autorun. "tab-10" is the eleventh tab, beyond the ten
  // shown, so its title wakes nothing; "tab-9" is the tenth and causes the second call.
  expect(draw).toHaveBeenCalledTimes(1);
  rename("tab-9");
  expect(draw).toHaveBeenCalledTimes(2);
});
