import { runInAction } from "mobx";
import { expect, test } from "vitest";
import type { AppViewsBridge } from "../../../types/app-view.ts";
import type { AttachedTab, TabAttachPayload } from "../../../types/tab-drag.ts";
import { replaceMembers } from "../../testing.ts";
import { fileConfig, startPanes, startStrip, workKey } from "../panes/testing.ts";
import { packTabs } from "./tab-luggage.ts";
import { TabTravel } from "./tab-travel.ts";

/** A window whose work area has a tab for each letter, and the shell's part of a drag. */
function openWindow(letters: string) {
  const window = startStrip(letters);
  const { runtime, tabs, id } = window;
  const travel = new TabTravel(runtime);
  const leave = async (gone: string): Promise<AttachedTab[]> => {
    const dragged = [...gone].flatMap((letter) => tabs.getTab(id(letter)) ?? []);
    const packed = await packTabs(runtime, dragged);
    const luggage = "luggage" in packed ? packed.luggage : {};
    travel.depart(dragged.map((tab) => ({ tovaneTabId: tab.id })));
    return dragged.map(({ id: tovaneTabId, config }) => {
      return { tovaneTabId, config, luggage: luggage[tovaneTabId] };
    });
  };
  const drop = (arriving: AttachedTab[], before = "", more: Partial<TabAttachPayload> = {}) => {
    runInAction(() => {
      tabs.pendingExternalInsertBeforeTabId = before && id(before);
    });
    travel.arrive({ tabs: arriving, targetPaneId: "work", sourceSpaceId: "a", ...more });
  };
  return { ...window, travel, leave, drop };
}

test("tabs arrive in their order in the gap of another window, and the last one shows", async () => {
  const source = openWindow("abcd");
  const target = openWindow("xyz");
  source.tabs.dormantTabIds.add(source.id("b"));
  const arriving = await source.leave("bd");
  expect([source.strip(), source.active()]).toEqual(["ac", "c"]);
  target.drop(arriving, "y");
  source.travel.end();
  expect([target.strip(), target.active()]).toEqual(["xbdyz", "d"]);
  expect([...target.tabs.dormantTabIds]).toEqual([target.id("b")]);
  // What is there already is not opened a second time.
  target.drop(arriving.slice(0, 1), "z");
  expect([target.strip(), target.active()]).toEqual(["xbdyz", "b"]);
});

test("tabs that come back are the same as before, where they stood", async () => {
  const { active, drop, id, leave, strip, tabs, travel } = openWindow("abcd");
  const before = [...tabs.tabs];
  for (const letter of "ac") tabs.toggleTabSelection(id(letter));
  tabs.setActiveTab(id("c"));
  const arriving = await leave("ac");
  drop(arriving, "", { targetPaneId: null, restoreInsertIndices: [0, 2] });
  travel.end();
  expect([strip(), active(), tabs.selectedTabCount]).toEqual(["abcd", "c", 2]);
  expect(tabs.tabs.every((tab, index) => tab === before[index])).toBe(true);

  drop(await leave("a"), "d");
  travel.end();
  expect([strip(), active()]).toEqual(["bcad", "a"]);
  expect(tabs.tabs).toContain(before[0]);
});

test("an app stays that has something of which nothing could be kept on the way", async () => {
  const { runtime, tabs } = startPanes();
  const config = { type: "app", spaceId: "a", appId: "board", appName: "Board" } as const;
  const tab = tabs.openTab(config);
  let isDrawn = true;
  const asksBeforeLeaving = async ({ comesBack = false }) => comesBack && isDrawn;
  const appViews = { asksBeforeLeaving, readPage: async () => null } as unknown as AppViewsBridge;
  replaceMembers(runtime, { appViews });
  expect(await packTabs(runtime, [tab])).toHaveProperty("reasonToStay");
  isDrawn = false;
  expect(await packTabs(runtime, [tab])).toHaveProperty("luggage");
});

test("a client that ends while its tabs are on their way still has them", async () => {
  const { runtime, tabs } = startPanes();
  const { id } = tabs.openTab(fileConfig("a"));
  tabs.persistence.flush();
  const stored = () => runtime.storage.get(workKey);
  const travel = new TabTravel(runtime);
  travel.depart([{ tovaneTabId: id }]);
  tabs.persistence.flush();
  expect(stored()).toContain(id);
  travel.end();
  expect(stored()).not.toContain(id);
});
