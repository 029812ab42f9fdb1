import { expect, test } from "vitest";
import { memoryStorage, replaceMembers } from "../../testing.ts";
import { TestSubject } from "../tabs/lifecycle/testing.ts";
import { viewedIds } from "./background-resources.ts";
import { startPanes } from "./testing.ts";

test("a window holds something as long as one space has a tab or a pin", () => {
  const entries = new Map<string, string>();
  const { goTo, panes, tabs } = startPanes(memoryStorage(entries));
  const isEmptyIn = (spaceId: string) => {
    goTo(spaceId);
    return panes.held.isEmpty;
  };
  tabs.openBrowserTab({ url: "https://secret.test/", incognito: true });
  expect(panes.held.isEmpty).toBe(true);
  const { id } = tabs.openTab({ type: "vault" });
  tabs.pinTab(id);
  expect([panes.held.isEmpty, isEmptyIn("b")]).toEqual([false, false]);
  goTo("a");
  tabs.closeTab(id);
  // A pin alone counts, until it goes too.
  expect([isEmptyIn("a"), isEmptyIn("b")]).toEqual([false, false]);
  goTo("a");
  for (const pin of tabs.pinnedItems) tabs.pins.unpin(pin.id);
  expect(isEmptyIn("b")).toBe(true);
  // Another user has worked in the window.
  entries.set("tabs:user:other:a:work", JSON.stringify({ tabs: [{ type: "vault" }] }));
  expect(isEmptyIn("c")).toBe(true);
});

test("a page stays pinned while another space shows, unless memory runs out", () => {
  const { goTo, runtime, tabs } = startPanes();
  const [pinned, other] = ["a", "b"].map((name) => {
    return tabs.openBrowserTab({ url: `https://${name}.test/` });
  });
  tabs.pinTab(pinned?.id ?? "");
  const subjects = [pinned, other].map(
    (tab) => new TestSubject(runtime, tab?.browserTabId as string),
  );
  const arePinned = () => subjects.map((subject) => subject.pinned);
  expect(arePinned()).toEqual([true, false]);
  goTo("b");
  expect(arePinned()).toEqual([true, false]);
  expect(viewedIds(runtime)).toEqual([pinned?.browserTabId, other?.browserTabId]);
  replaceMembers(runtime, { memoryPressure: { level: "critical" } });
  expect(arePinned()).toEqual([false, false]);
  goTo("a");
  expect(arePinned()).toEqual([true, false]);
});
