// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { servingShell, settle } from "../testing.ts";

const url = (name: string) => `https://${name}.example/`;

test("the longest unseen pages of all windows are given up, and come back when their tabs show", async () => {
  const { host, shell, openWindow } = servingShell();
  const windows = [await openWindow(), await openWindow()];
  const bounds = { x: 0, y: 0, width: 300, height: 200 };
  // Each second another one shows, and the last stays.
  for (const [window, tabId] of [
    [0, "a"],
    [1, "b"],
    [0, "c"],
    [0, "d"],
  ] as const) {
    const { app } = windows[window]?.tovane ?? {};
    await app?.createView({ tabId, url: url(tabId), partition: "persist:apps" });
    await settle();
    await app?.resize({ tabId, bounds });
    await app?.showView({ tabId });
    // The gap in time is what orders the evictions: with equal times the stable sort would put
    // both a and c of the first window before b of the second.
    host.clock.advance(1000);
    if (tabId !== "d") await app?.hideView({ tabId });
  }
  const [first] = windows;
  const { appTabs } = first?.shellWindow ?? {};
  // Moves the page on from the address given to `createView`, so that the check after its return
  // can tell which of the two was kept.
  await appTabs?.views.get("a")?.page.loadURL(url("next"));

  const { memoryBudget } = shell;
  expect(memoryBudget.totalWorkingSetKb()).toBe(400_000);
  expect(memoryBudget.evictTo(400_000)).toEqual([]);
  // Giving up a leaves 300,000, still too much; b brings it to 200,000, and c is spared.
  expect(memoryBudget.evictTo(250_000)).toEqual([
    { tabId: "a", kind: "app", kb: 100_000 },
    { tabId: "b", kind: "app", kb: 100_000 },
  ]);
  // The visible d is no candidate, so even a target of zero leaves its 100,000.
  expect(memoryBudget.evictTo(0).map(({ tabId }) => tabId)).toEqual(["c"]);
  expect([...(appTabs?.views.keys() ?? [])]).toEqual(["d"]);

  await first?.tovane.app.showView({ tabId: "a" });
  await settle();
  const page = appTabs?.views.get("a")?.page;
  expect(page?.getURL()).toBe(url("next"));
  expect(page?.session).toBe(host.sessions.fromPartition("persist:apps"));
  // A destroyed tab, unlike a discarded one, has nothing to come back to.
  await first?.tovane.app.destroyView({ tabId: "c" });
  await first?.tovane.app.showView({ tabId: "c" });
  expect(appTabs?.views.has("c")).toBe(false);
});
