/*
 * Checks pins from matching to storage: which tab a pin stands for, how its slot behaves as tabs
 * open and close, which observers wake, and what is written. Most tests drive the tab store of a
 * started pane and read its visual entries, in which a pin keeps a slot even without a tab. The
 * last one also moves between spaces, with a faked clock for the delayed write.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TabConfig } from "../../../../types/tab-config.ts";
import { memoryStorage } from "../../../testing.ts";
import { fileConfig, startPanes, startStrip } from "../../panes/testing.ts";
import { pinMatchesConfig } from "./pinned-item.ts";

/**
 * Has to agree with PanePins.storageKey: the prefix, the scope, and the pane id at the end.
 */
const pinsKey = "pane-pins:tabs:user:u:a:work";
const app = { type: "app", spaceId: "a", appId: "x", appName: "X" } as const;
const logs = { ...app, type: "app-logs", logSourceId: "l", follow: true } as const;
const page = { type: "browser", url: "https://a.test/" } as const;

// The pin comes first. A browserTabId on either side decides alone, whatever the url. A file
// without a container matches one that has it, but two different containers do not match. The type
// new is not listed for matching, so it never does.
test.each<[TabConfig, TabConfig, boolean]>([
  [app, logs, true],
  [app, { ...app, appId: "y" }, false],
  [{ type: "agent", agentId: "1" }, { type: "agent", agentId: "1" }, true],
  [{ type: "agent", agentId: "1" }, { type: "agent", agentId: "2" }, false],
  [page, page, true],
  [page, { ...page, browserTabId: "b" }, false],
  [{ ...page, browserTabId: "b" }, { type: "browser", browserTabId: "b" }, true],
  [fileConfig("a.md"), { ...fileConfig("a.md"), containerId: undefined }, true],
  [fileConfig("a.md"), { ...fileConfig("a.md"), containerId: "other" }, false],
  [{ type: "vault" }, { type: "vault" }, true],
  [{ type: "vault" }, { type: "skills" }, false],
  [{ type: "new" }, { type: "new" }, false],
])("a pin of %j stands for %j: %s", (pinned, config, matches) => {
  expect(pinMatchesConfig(pinned, config)).toBe(matches);
});

test("a pin keeps its slot while its tab is closed, and the keys go through all slots", () => {
  const { tabs, id, strip, active } = startStrip("ABCDEFGHIJKL");
  tabs.pinTab(id("C"));
  expect(strip()).toBe("CABDEFGHIJKL");
  const numbers = tabs.visualShortcutNumbers;
  expect(
    [tabs.pinnedItems[0]?.id, id("H"), id("I"), id("L")].map((key) => numbers.get(key ?? "")),
  ).toEqual([1, 8, undefined, 9]);
  tabs.closeTab(id("C"));
  expect([strip(), tabs.visualEntries.length]).toEqual(["ABDEFGHIJKL", 12]);

  // From L, the last, it wraps round to the empty slot of the pin, which opens its tab again.
  tabs.navigateVisual("next");
  expect([strip(), active()]).toEqual(["CABDEFGHIJKL", "C"]);
  tabs.navigateVisual("prev");
  expect(active()).toBe("L");
  // Positions count from 1, so in C, A, B the second is A.
  tabs.selectVisualPosition(2);
  expect(active()).toBe("A");
  tabs.togglePin(id("C"));
  expect([strip(), [...tabs.tabIdsToSkipEntryAnimation]]).toEqual(["ABDEFGHIJKLC", [id("C")]]);
});

test("an app's logs stand in its slot until the pin opens the app", () => {
  const { tabs } = startPanes();
  tabs.pinTab(tabs.openTab(logs).id);
  expect(tabs.visualEntries.map(({ tab }) => tab?.type)).toEqual(["app-logs"]);
  // The pin matches by app id, so the logs could fill its slot. Once the app itself is open it
  // takes the slot, and the logs get an entry of their own.
  tabs.activatePin(tabs.pinnedItems[0]?.id ?? "");
  expect(tabs.visualEntries.map(({ tab }) => tab?.type)).toEqual(["app", "app-logs"]);
});

test("a page that a pin has opened belongs to it from then on", () => {
  const { tabs } = startPanes();
  tabs.pinConfig(page, "A");
  // The second round must find the tab that the first has opened, not open another.
  for (const _time of [1, 2]) tabs.activatePin(tabs.pinnedItems[0]?.id ?? "");
  expect([tabs.tabCount, tabs.visualEntries.length]).toEqual([1, 1]);
});

test("pinning and selecting wake only the observers of that tab", () => {
  const { tabs, id } = startStrip("AB");
  // Looked up outside the observer, so that it tracks only the two questions about A.
  const [idOfA, idOfB] = [id("A"), id("B")];
  const observer = vi.fn(() => [tabs.isTabPinned(idOfA), tabs.isTabSelected(idOfA)]);
  onTestFinished(autorun(observer));
  tabs.pinTab(idOfB);
  tabs.toggleTabSelection(idOfB);
  tabs.closeTab(idOfB);
  // The one call is autorun's own first run.
  expect(observer).toHaveBeenCalledTimes(1);
});

test("pins are written once, under their own space, without a file's text, where a page has been or an incognito one, and read one by one", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const storage = memoryStorage();
  const { tabs, goTo } = startPanes(storage);
  const titles = () => tabs.pinnedItems.map(({ title }) => title);
  const set = vi.spyOn(storage, "set");
  tabs.pinConfig({ ...fileConfig("a.md"), text: "secret" }, "a");
  tabs.pinConfig({ type: "vault" }, "b");
  const history = { addresses: ["https://secret.test/"], position: 0 };
  tabs.pinConfig({ ...page, history }, "c");
  tabs.pinConfig({ ...page, incognito: true }, "secret");
  // Each pin restarts the delay of 100 ms, so four changes end in one write.
  vi.advanceTimersByTime(100);
  expect(set.mock.calls.filter(([key]) => key === pinsKey)).toHaveLength(1);
  // The word stands in the file's text, the page's history and the incognito title, so one search
  // covers all three.
  expect(storage.get(pinsKey)).not.toContain("secret");

  tabs.reorderPins(0, 1);
  // Leaves before the delay is over. The switch writes the new order under the old space first, or
  // it would be lost.
  goTo("b");
  vi.advanceTimersByTime(100);
  expect(titles()).toEqual([]);
  goTo("a");
  expect(titles()).toEqual(["b", "a", "c"]);

  // The pins are let go before the stored text is changed, so that coming back reads it afresh.
  // The entry of unknown type drops out alone.
  goTo(null);
  storage.set(pinsKey, storage.get(pinsKey)?.replace("vault", "unknown") ?? "");
  goTo("a");
  expect(titles()).toEqual(["a", "c"]);
});
