/*
 * Tests the sidebar through a whole runtime: pins across spaces and windows, the connection label
 * over time, and the agents and waiting threads of the Home tab. The window test relies on one
 * shared storage and on the order of its flushes, the label test on fake timers.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { AgentView } from "../../conversation/agents/agent-view.ts";
import { buildAmbientShelf } from "../../conversation/ambient/overlay/ambient-snapshot.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { startPanes } from "../panes/testing.ts";
import { createTab } from "../tabs/tab-factories.ts";

const folder = { type: "drive-folder", spaceId: "a", driveItemId: "d", path: "docs" } as const;

test("pins and folded sections belong to their space, and all pins but those of incognito pages to all windows", () => {
  const storage = memoryStorage();
  const { panes, runtime, goTo } = startPanes(storage);
  const pins = panes.sidebarPins;
  // The titles are digits, so one string tells both which pins there are and their order.
  const titles = (list = pins) => list.pinnedItems.map(({ title }) => title).join("");
  // Pinned twice on purpose: the second call must add nothing.
  for (const _time of [1, 2]) pins.pinConfig({ type: "thread", threadId: "t" }, "1");
  pins.pinConfig(folder, "2");
  // Comes back below as a pin of the app "x", with the pin's title as its name and an empty space.
  pins.pinConfig(
    { type: "app-logs", appId: "x", appName: "", logSourceId: "l", follow: true },
    "3",
  );
  pins.pinConfig({ type: "main-thread", spaceId: "a" }, "4");
  const [first = "", , third = ""] = pins.pinnedItems.map(({ id }) => id);
  pins.reorder(first, third);
  pins.sections.toggle("pinned");
  goTo("b");
  // The other space starts with no pins and nothing folded; going back must restore both.
  expect([titles(), pins.sections.isCollapsed("pinned")]).toEqual(["", false]);
  goTo("a");
  expect([titles(), pins.sections.isCollapsed("pinned")]).toEqual(["2314", true]);
  expect(pins.sectionItems.map(({ config }) => config)).toEqual([
    folder,
    { type: "app", spaceId: "", appId: "x", appName: "3" },
  ]);
  // "t" is pinned too, but as a thread, so it is no drive item.
  expect(["d", "x", "t"].map((id) => pins.isDriveItemPromoted(id))).toEqual([true, true, false]);
  pins.activate(third);
  expect(panes.work.activeTab?.title).toBe("3");

  const scope = panes.scopeKey ?? "";
  // A second runtime on the same base storage plays another window. It must be switched to the
  // same scope before it can share the pins.
  const other = testRuntime({}, { baseStorage: storage }).panes.sidebarPins;
  other.switchToScope(scope);
  other.pinConfig({ type: "browser", url: "https://secret.test/", incognito: true }, "5");
  other.flush();
  // The folder is already pinned, so this unpins it; closing the thread everywhere takes pin 1
  // away as well. Of 2, 3, 1, 4 that leaves 3 and 4.
  pins.togglePinConfig(folder, "2");
  runtime.thread.closeEverywhere("t");
  panes.flush();
  // The other window takes over the removals but keeps its own incognito pin 5, which the first
  // window never gets.
  other.followStorage(pins.storageKey(scope));
  expect([titles(), titles(other)]).toEqual(["34", "345"]);
});

test("the state of the line shows for three seconds at least", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const syncStatus = observable({ connected: true, connecting: false, downloadError: null });
  const { tabs } = testRuntime({ syncStatus, session: { user: { id: "u" } as never } }).panes
    .sidebarPins;
  tabs.init();
  // Makes the change first and then lets the time pass, so the label is the one after that many
  // milliseconds.
  const labelAfter = (ms: number, change: object) => {
    runInAction(() => Object.assign(syncStatus, change));
    vi.advanceTimersByTime(ms);
    return tabs.connectionLabel;
  };
  // The session opened online, so no hold is running and the loss shows at once.
  expect(labelAfter(0, { connected: false })).toBe("Offline");
  expect(labelAfter(2999, { connected: true })).toBe("Offline");
  // The hold ends at 3000 ms and the label goes. Showing "online" starts a hold of its own, which
  // is why the download error in the next step needs another 3000 ms.
  expect(labelAfter(1, {})).toBeNull();
  expect(labelAfter(3000, { downloadError: new Error() })).toBe("Connecting");
});

// The four answers stand in the order of the expectation below. They part only on awaiting_action,
// where recents alone still counts the chat as streaming.
test.each([
  ["streaming", [true, true, true, true]],
  // Its model is away.
  ["waiting", [true, true, true, true]],
  ["awaiting_action", [false, false, true, false]],
  ["idle", [false, false, false, false]],
])("a chat that is %s is at work in sidebar, tab, recents and shelf: %j", (status, shown) => {
  const agent = { id: "a", name: "a" } as AgentView;
  const runtime = testRuntime({
    agents: { agents: [agent], spaceAssistant: agent, customAgents: [] },
  });
  const { panes, recents, thread } = runtime;
  thread.list.syncRows([{ id: "1", agent_id: "a", is_main: 1, status }]);
  const tab = createTab("tab", { type: "thread", threadId: "1" }, runtime) as ThreadTab;
  expect([
    panes.sidebarPins.tabs.home.agentRows[0]?.working,
    tab.isStreaming,
    recents.threads[0]?.isStreaming,
    buildAmbientShelf(thread.list.threads, null)[0]?.streaming,
  ]).toEqual(shown);
});

test("the home tells who works, and leads to the newest thread that waits", () => {
  const [assistant, custom] = ["a", "c"].map((id) => ({ id, name: id }) as AgentView) as [
    AgentView,
    AgentView,
  ];
  // The custom agent is put first in the list of all agents, yet the rows must begin with the
  // assistant.
  const { panes, thread } = testRuntime({
    agents: { agents: [custom, assistant], spaceAssistant: assistant, customAgents: [custom] },
  });
  const { home } = panes.sidebarPins.tabs;
  expect(home.needsYou).toBeNull();
  // Thread 2 is older than thread 1 by creation but has a message at 9, after 5, so it leads. It
  // has no title, hence the general subtitle. Thread 4 is a child, and makes its agent work while
  // the main thread does not.
  thread.list.syncRows([
    { id: "1", agent_id: "a", is_main: 1, status: "awaiting_action", created_at: 5, title: "Old" },
    { id: "2", agent_id: "a", status: "awaiting_action", created_at: 1, last_message_at: 9 },
    { id: "3", agent_id: "c", is_main: 1 },
    { id: "4", agent_id: "c", status: "streaming" },
  ]);
  expect(home.agentRows.map(({ main, working }) => [main?.id, working])).toEqual([
    ["1", false],
    ["3", true],
  ]);
  expect(home.needsYou).toMatchObject({
    thread: { id: "2" },
    title: "2 things need you",
    subtitle: "A chat is waiting for your answer",
  });
});
