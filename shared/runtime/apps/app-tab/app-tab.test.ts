/*
 * Drives an AppTab over a fake database to check what it reports before and after its app opens,
 * and what setApp keeps or drops.
 */
import { runInAction } from "mobx";
import { expect, test } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import { AppTab } from "./app-tab.ts";
import { OpenApp } from "./open-app.ts";

const config = { type: "app", spaceId: "s", appId: "a", appName: "Ideas" } as const;

test("whoever opens an app waits for its rows, and then hears why no page comes", () => {
  const deliver: ((rows: SqlRow[]) => void)[] = [];
  // Callbacks are kept in the order in which the watches start. deliver[0] must be the drive
  // item's, so a watch started earlier would break the test.
  const watchQuery = (_build: unknown, onRows: (rows: SqlRow[]) => void) => {
    deliver.push(onRows);
    return () => {};
  };
  const panes = { isTabShown: () => true };
  const tab = new AppTab("t", config, testRuntime({ db: { watchQuery }, panes }));
  const settled = () => [tab.preview.view.loadStatus, tab.preview.view.lastError];
  const seen = [settled()];
  tab.open(OpenApp);
  seen.push(settled());
  const { appId: id } = config;
  const item = { id, app_config: "{}", commit_hash: "abc", checkout_computer_id: "c" };
  runInAction(() => deliver[0]?.([item]));
  expect([...seen, settled()]).toEqual([
    ["idle", null],
    ["idle", null],
    ["error", "This app has no preview. Switch to Manage to see what it contains."],
  ]);
  // With no computer_id to fall back on, checkoutComputerId becomes null, and the reason changes
  // with it.
  runInAction(() => deliver[0]?.([{ ...item, checkout_computer_id: null }]));
  expect(settled()[1]).toMatch(/^No computer selected\./);
  tab.dispose();
});

test("the open app goes on when it is opened again, and another one begins anew", () => {
  // No row ever comes, so data.name stays null and the title falls back to the name given to
  // setApp.
  const runtime = testRuntime({ db: { watchQuery: () => () => {} } });
  const tab = new AppTab("t", { ...config, viewMode: "manage" }, runtime);
  tab.open(OpenApp);
  const { content } = tab;
  tab.setApp("a", "Good ideas", "icon.png");
  expect([tab.content, tab.title]).toEqual([content, "Good ideas"]);
  // A new id closes the old app, drops the chosen "manage" and opens another app with the class
  // kept from open.
  tab.setApp("b", "Plans");
  expect(tab.content).not.toBe(content);
  expect([tab.content?.appId, tab.config]).toMatchObject([
    "b",
    { appId: "b", appName: "Plans", iconUrl: undefined, viewMode: undefined },
  ]);
  tab.dispose();
});
