import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { SyncWatchOptions } from "../../ground/sync/sync-watch-options.ts";
import { fileConfig, startPanes } from "../panes/testing.ts";

const row = { id: "c", deleted_at: null };

/** The answers are the rows that the service has in turn of what the tabs name. */
function startAnswering() {
  const state = observable({ local: "loading", remote: "ready", dispose() {} });
  let onRows: SyncWatchOptions["onRows"];
  const watch = (definitionId: string, options: SyncWatchOptions) => {
    if (definitionId !== "driveItemById") return { dispose() {} };
    onRows = options.onRows;
    return state;
  };
  const toast = { error: vi.fn() };
  const started = startPanes(undefined, {
    sync: { watch: watch as never },
    syncStatus: { hasSynced: true },
    db: { getAll: async () => [], watchRows: () => () => {} },
    toast,
  });
  const answer = async (rows: SqlRow[]) => {
    runInAction(() => (state.local = rows.length > 0 ? "ready" : "empty"));
    onRows?.(rows);
    await new Promise((resolve) => setImmediate(resolve));
  };
  return { ...started, answer, toast };
}

test.each<[string, SqlRow[][], string[]]>([
  ["never had a row stays", [[]], ["a.md"]],
  ["has a row stays", [[], [row]], ["a.md"]],
  ["is marked as deleted closes", [[{ ...row, deleted_at: 1 }]], []],
  ["has lost its row closes", [[row], []], []],
])("a file's tab and pin, whose container %s", async (_, answers, expected) => {
  const { answer, tabs, titles } = startAnswering();
  tabs.pinTab(tabs.openTab(fileConfig("a.md")).id);
  for (const rows of answers) await answer(rows);
  expect(titles()).toEqual(expected);
  expect(tabs.pinnedItems.map(({ title }) => title)).toEqual(expected);
});

test("a tab with unsaved text asks about a folder that was disconnected before the page began", async () => {
  const { answer, tabs } = startAnswering();
  const tab = tabs.openTab(fileConfig("a.md"));
  tab.content.setText("new");
  vi.spyOn(tab, "findLostFolder").mockResolvedValue({ name: "website", by: "anna@example.org" });
  await answer([]);
  expect(tab.pendingClose).toBe(true);
  expect(tab.getCloseConfirm()?.title).toBe('anna@example.org has disconnected "website"');
});

test.each([
  ["that never came", [[]], 1],
  ["that has just been deleted", [[row], []], 0],
])("the tab of an app %s closes", async (_, answers, messages) => {
  const { answer, panes, titles, toast } = startAnswering();
  panes.navigation.openResource({
    config: { type: "app", appId: "c", appName: "Shop", spaceId: "a" },
  });
  for (const rows of answers) await answer(rows);
  expect(titles()).toEqual([]);
  expect(toast.error).toHaveBeenCalledTimes(messages);
});

test("an app's tab and pin outlive its row only while the app is published", async () => {
  const { answer, panes, tabs, titles } = startAnswering();
  panes.navigation.openResource({
    config: { type: "app", appId: "c", appName: "Shop", spaceId: "a" },
  });
  const [tab] = tabs.tabs;
  const draft = observable({ isPublishing: true });
  const content = { draft, data: { name: "Shop" }, close() {} };
  runInAction(() => {
    if (tab?.type === "app") tab.content = content as never;
  });
  tabs.pinTab(tab?.id ?? "");
  const counts = () => [titles().length, tabs.pinnedItems.length];
  for (const rows of [[row], []]) await answer(rows);
  expect(counts()).toEqual([1, 1]);
  await answer([row]);
  runInAction(() => (draft.isPublishing = false));
  expect(counts()).toEqual([1, 1]);
  runInAction(() => (draft.isPublishing = true));
  await answer([]);
  runInAction(() => (draft.isPublishing = false));
  expect(counts()).toEqual([0, 0]);
});

test("an app's tab and pin take the name of its row", () => {
  let onRows: SyncWatchOptions["onRows"];
  const watch = (_: string, options: SyncWatchOptions) => {
    onRows = options.onRows;
    return { local: "ready", remote: "ready", dispose() {} };
  };
  const { tabs, titles } = startPanes(undefined, { sync: { watch: watch as never } });
  tabs.pinTab(tabs.openApp("c", "Shop").id);
  onRows?.([{ ...row, name: "Store" }]);
  expect(titles()).toEqual(["Store"]);
  expect(tabs.pinnedItems.map(({ title }) => title)).toEqual(["Store"]);
});
