import { expect, test, vi } from "vitest";
import { startConversation } from "../../../../../tests/helpers/thread-device.ts";
import { BrowserHistoryStore } from "../../history/browser-history-store.ts";
import { askWith } from "./testing.ts";

test("an extension finds, adds and removes what was visited in its own space", async () => {
  const { openDevice } = await startConversation();
  const { runtime } = await openDevice();
  const browserHistory = new BrowserHistoryStore(runtime);
  Object.defineProperty(runtime, "browserHistory", { value: browserHistory });
  const ask = askWith({ runtime });
  const visit = (name: string, arrivedAt: number, spaceId?: string) =>
    browserHistory.recordVisit({
      url: `https://${name}.test/`,
      title: name === "b" ? "" : name.toUpperCase(),
      transition: "link",
      arrivedAt,
      spaceId,
    });
  await visit("a", 1000);
  await visit("a", 2000);
  await visit("b", 3000);
  await visit("elsewhere", 4000, crypto.randomUUID());

  expect(await ask("history.search", { text: "" })).toEqual([
    { url: "https://b.test/", title: "", visitCount: 1, lastVisitTime: 3000 },
    { url: "https://a.test/", title: "A", visitCount: 2, lastVisitTime: 2000 },
  ]);
  const since = { text: "", startTime: 2000.5, endTime: 3000 };
  expect(await ask("history.search", since)).toMatchObject([{ url: "https://b.test/" }]);
  expect(await ask("history.search", { endTime: 2999 })).toMatchObject([
    { url: "https://a.test/" },
  ]);
  expect(await ask("topSites.get")).toEqual([
    { url: "https://a.test/", title: "A" },
    { url: "https://b.test/", title: "https://b.test/" },
  ]);
  await ask("history.deleteUrl", { url: "https://a.test/" });
  await ask("history.deleteUrl", { url: "https://elsewhere.test/" });
  await ask("history.addUrl", { url: "https://c.test/" });
  expect(await ask("history.search", { text: "TEST", maxResults: 1 })).toMatchObject([
    { url: "https://c.test/" },
  ]);
  expect(await ask("history.search", { text: "a.test" })).toEqual([]);
  const left = await runtime.db.getAll("SELECT url FROM browser_history_urls ORDER BY url");
  expect(left.map(({ url }) => url)).toContain("https://elsewhere.test/");
  const clearHistory = vi.spyOn(browserHistory, "clearHistory").mockResolvedValue();
  await ask("history.deleteRange", { startTime: 1000.5 });
  expect(clearHistory).toHaveBeenCalledWith(1001, undefined);
});
