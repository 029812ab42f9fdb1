/*
 * Checks what the agent is told of open tabs, recent things and linked files. The first tests hand
 * a bare store of tabs to capturePane, while one goes through captureForCurrentWindow so that the
 * final JSON copy is covered too. The tables at the end call tabContextEntry and closedRecentEntry
 * directly, without a runtime.
 */
import { expect, test } from "vitest";
import type { TabConfig } from "../../../../types/tab-config.ts";
import { testRuntime } from "../../../testing.ts";
import type { RecentItem } from "../../../workspace/recents/recent-item.ts";
import { closedRecentEntry, type DescribedTabConfig, tabContextEntry } from "./tab-context.ts";

test("names ten tabs of a pane, those that were looked at first", () => {
  const tabs = [..."abcdefghijkl"].map((id) => ({ id, config: { type: "new" } }));
  // The active l leads. The history read backwards then adds k and c, skips "gone", which no tab
  // has, and ignores the second k. The other tabs follow in store order until ten are reached, so
  // i and j drop out.
  const store = { tabs, activeTabId: "l", selectionHistory: ["k", "gone", "c", "k", "l"] };
  const pane = testRuntime().agentContext.capturePane("work", store);
  expect(pane.tabs.map(({ id }) => id).join("")).toBe("lkcabdefgh");
  expect(pane.tabs.filter(({ isActive }) => isActive)).toMatchObject([{ id: "l" }]);
});

test("tells of a text that the file doesn't have yet", () => {
  const tabs = (["dirty", "error"] as const).map((kind) => {
    return { id: kind, config: { type: "file" }, tabStatus: { kind } };
  });
  const store = { tabs, activeTabId: null, selectionHistory: [] };
  const pane = testRuntime().agentContext.capturePane("work", store);
  // Only the dirty kind gives a status; an error leaves it undefined.
  expect(pane.tabs.map(({ status }) => status)).toEqual([
    expect.stringMatching("not saved"),
    undefined,
  ]);
});

test("leaves out incognito pages", () => {
  const page = (id: string, incognito: boolean) => ({ id, config: { type: "browser", incognito } });
  const store = {
    tabs: [page("a", true), page("b", false)],
    activeTabId: "a",
    selectionHistory: [],
  };
  const pane = testRuntime().agentContext.capturePane("work", store);
  // The active tab is the one left out, so its id must not show up as activeTabId either.
  expect(pane).toMatchObject({ activeTabId: null, tabs: [{ id: "b" }] });
});

test("tells of each recent thing and each file once, as plain data", () => {
  const thread: RecentItem = {
    kind: "thread",
    id: "t",
    title: " ",
    subtitle: "",
    faviconUrl: null,
    timestamp: 5,
  };
  // The sites share one id, so only their titles keep them apart. With the doubled thread counted
  // once there are nine entries, one above the limit.
  const sites = [..."12345678"].map((id): RecentItem => ({ ...thread, kind: "site", title: id }));
  const { agentContext } = testRuntime({ recents: { items: [thread, thread, ...sites] } });
  const linkedFiles = ["c", "c", "d"].map((containerId) => ({ containerId, path: "p" }));
  const snapshot = agentContext.captureForCurrentWindow({ linkedFiles });
  expect(snapshot.recent).toHaveLength(8);
  // toStrictEqual also fails on keys that are present but undefined, so this shows that the site's
  // undefined threadId is gone.
  expect(snapshot.recent.slice(0, 2)).toStrictEqual([
    { kind: "thread", title: "Recent item", type: "thread", threadId: "t", lastSeenAt: 5 },
    { kind: "page", title: "1", type: "site", lastSeenAt: 5 },
  ]);
  expect(snapshot.linkedResources.map((file) => file.containerDriveItemId)).toEqual(["c", "d"]);
  expect(snapshot).not.toHaveProperty("location");
  expect(snapshot.windowSessionId).toBeNull();
});

// A url of 241 characters is one too long and is cut to 237 plus three dots; used as a title, it
// is held to 160. A title of exactly 160 stays whole, and a blank one gives way to the type.
test.each<[DescribedTabConfig, object]>([
  [
    { type: "file", containerId: "c", filePath: "docs/guide.md" },
    { title: "guide.md", containerDriveItemId: "c", path: "docs/guide.md" },
  ],
  [{ type: "file", filePath: "docs/" }, { title: "docs/" }],
  [
    { type: "browser", url: "u".repeat(241) },
    { title: `${"u".repeat(157)}...`, url: `${"u".repeat(237)}...` },
  ],
  [{ type: "thread", title: "t".repeat(160) }, { title: "t".repeat(160) }],
  [
    { type: "thread", title: "  ", threadId: "t" },
    { title: "thread", threadId: "t" },
  ],
  [
    { type: "terminal", title: "x", cwd: "/" },
    { title: "Terminal", cwd: "/" },
  ],
])("describes the tab %j", (config, entry) => {
  expect(tabContextEntry("id", config)).toMatchObject(entry);
});

test.each<[TabConfig[], string]>([
  [
    [{ type: "new" }, { type: "app", appName: "Notes", appId: "a", spaceId: "s" }],
    "Window with Notes",
  ],
  [[{ type: "new" }], "Window with new"],
  [[], "Closed window"],
])("names a closed window with the tabs %j", (tabs, title) => {
  const work = { visible: true, activeTabId: null, tabIds: [], tabs };
  const paneState = { activePaneId: "work" as const, chat: { threadId: null }, work };
  const windowSnapshot = { windowId: "w", capturedAt: 1, userId: null, spaceId: null, paneState };
  const entry = closedRecentEntry({ kind: "window", sessionId: "s", closedAt: 2, windowSnapshot });
  expect(entry).toMatchObject({ kind: "closed-window", title, tabId: "s", closedAt: 2 });
});
