import { expect, test, vi } from "vitest";
import type { TabConfig } from "../../../../types/tab-config.ts";
import { startPanes } from "../../../workspace/panes/testing.ts";
import { askWith } from "./testing.ts";

const page = (name: string, incognito = false): TabConfig => ({
  type: "browser",
  browserTabId: name,
  url: `https://${name}.test/`,
  incognito,
});

function start() {
  const { runtime } = startPanes();
  const { recentlyClosed, space } = runtime;
  const askAny = askWith({ runtime });
  const ask = (type: string, payload?: object) => askAny(`sessions.${type}`, payload);
  const closeWindow = (sessionId: string, spaceId: string | null, tabs: TabConfig[]) => {
    const work = { visible: true, activeTabId: null, tabIds: [], tabs };
    const paneState = { activePaneId: "work" as const, chat: { threadId: null }, work };
    const snapshot = { windowId: "w", capturedAt: 0, userId: null, spaceId, paneState };
    recentlyClosed.recordWindowClose(snapshot, { sessionId, closedAt: Date.now() - 5000 });
  };
  return { ask, closeWindow, recentlyClosed, space };
}

test("an extension sees what was closed in its space, but for incognito tabs, and opens it again", async () => {
  const { ask, closeWindow, recentlyClosed, space } = start();
  expect(await ask("restore")).toBeNull();
  closeWindow("w1", space.currentSpaceId, [page("a"), page("secret", true), page("b")]);
  closeWindow("w2", "another", [page("elsewhere")]);
  recentlyClosed.recordTabClose(page("c"), "work", 2);
  recentlyClosed.recordTabClose({ type: "thread", threadId: "t" }, "work", 0);

  const closed = await ask("getRecentlyClosed");
  expect(closed).toMatchObject([
    { tab: { url: "https://c.test/", title: "https://c.test/", index: 2 } },
    {
      window: {
        sessionId: "w1",
        tabs: [
          { sessionId: "w1:0", url: "https://a.test/" },
          { sessionId: "w1:1", url: "https://b.test/" },
        ],
      },
    },
  ]);
  expect(JSON.stringify(closed)).not.toMatch(/secret|elsewhere/);
  expect(await ask("getRecentlyClosed", { maxResults: 1 })).toHaveLength(1);
  expect(await ask("getRecentlyClosed", { maxResults: -1 })).toEqual([]);

  const restore = vi.spyOn(recentlyClosed, "restoreBySessionId");
  restore.mockImplementation(async (id) => recentlyClosed.consumeBySessionId(id) ?? null);
  expect(await ask("restore", { sessionId: "w2" })).toBeNull();
  expect(await ask("restore")).toMatchObject({ tab: { url: "https://c.test/", active: true } });
  expect(await ask("restore")).toMatchObject({ window: { sessionId: "w1" } });
});
