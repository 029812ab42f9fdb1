/*
 * Runs the ad-block store on two devices of one conversation, over a bridge that records the
 * settings it is given and lets a test report blocked requests. The first test changes a different
 * preference on each device while both are offline and expects both changes on both. The second
 * blocks requests on an ordinary and an incognito page, then checks counts, recent sites and what
 * reaches storage.
 */
import { runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { AdblockSettings } from "../../../types/browser-engine.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import { memoryStorage, replaceMembers } from "../../testing.ts";
import { WebPage } from "../pages/web-page.ts";
import { AdblockStore } from "./adblock-store.ts";

async function startDevices() {
  const { openDevice } = await startConversation();
  const open = async () => {
    const { runtime } = await openDevice();
    const stored = new Map<string, string>();
    replaceMembers(runtime, { baseStorage: memoryStorage(stored) });
    /** By partition, what the shell was told last. */
    const told = new Map<string, AdblockSettings>();
    // Replaced once the store subscribes; `block` calls whichever listener is set by then.
    let tellBlocked: Parameters<BrowserBridge["onAdblockBlocked"]>[0] = () => {};
    const bridge = {
      adblockRulesArtifactId: async () => null,
      adblockUpdateSettings: async (settings) => void told.set(settings.partition, settings),
      onAdblockBlocked(listener) {
        tellBlocked = listener;
        return () => {};
      },
    } as Partial<BrowserBridge> as BrowserBridge;
    const adblock = new AdblockStore(runtime, bridge);
    adblock.init();
    onTestFinished(() => adblock.close());
    const spaceId = runtime.space.currentSpaceId ?? "";
    const openPage = async (browserTabId: string, url: string, incognito = false) => {
      const page = new WebPage({ url, incognito });
      runInAction(() => runtime.browser.viewTabs.set(browserTabId, page));
      const ids = { profileId: "profile", sessionId: "session", spaceId };
      // Incognito pages get a partition of their own, so `told` keeps their settings apart.
      await adblock.guard({ ...ids, partition: incognito ? "secret" : "own" }, incognito);
    };
    const block = (browserTabId: string) => {
      // A tab that was never opened, such as "gone", reports an empty page address.
      const { url: pageUrl = "" } = runtime.browser.viewTabs.get(browserTabId) ?? {};
      tellBlocked({ browserTabId, pageUrl, url: "https://ads.example/banner" });
    };
    return { adblock, block, bridge, db: runtime.db, openPage, runtime, stored, told };
  };
  return [await open(), await open()] as const;
}

test("the user's choices hold on all devices, whoever was offline as they were made", async () => {
  const [here, there] = await startDevices();
  for (const { openPage } of [here, there]) await openPage("tab", "https://news.example/today");
  expect(here.told.get("own")).toMatchObject({ enabled: true, allowlist: [] });
  // With both offline, neither can see the other's choice before making its own.
  await Promise.all([here.db.disconnect(), there.db.disconnect()]);
  here.adblock.toggleTabAllowlist("tab");
  there.adblock.toggle();
  // Each choice already holds on its own device, before any sync.
  expect([here.adblock.isTabAllowlisted("tab"), there.adblock.enabled]).toEqual([true, false]);
  await Promise.all([here.db.connect(), there.db.connect()]);
  const choices = { partition: "own", enabled: false, allowlist: ["news.example"] };
  for (const { told } of [here, there]) await until(() => isEqual(told.get("own"), choices));

  // The host is listed in lower case, so toggling it with capitals takes it off again.
  here.adblock.toggleAllowlist("News.Example");
  await until(() => there.adblock.sortedAllowlist.length === 0);
});

test("what was blocked is counted for the site, and an incognito page leaves nothing", async () => {
  // The session storage is shared by the module, so its members are swapped for the test and put
  // back afterwards.
  const before = { ...safeSessionStorage };
  Object.assign(safeSessionStorage, memoryStorage());
  onTestFinished(() => void Object.assign(safeSessionStorage, before));
  const [{ adblock, block, bridge, openPage, runtime, stored, told }] = await startDevices();
  await openPage("tab", "https://www.news.example/today");
  await openPage("hidden", "https://secret.example/", true);
  for (const id of ["tab", "tab", "hidden", "hidden", "hidden", "gone"]) block(id);
  // Blocked requests are collected for a moment before they are counted, hence the wait.
  await vi.waitFor(() => expect(adblock.blockedCount("hidden")).toBe(3));
  expect(adblock.panelSubtitle("tab")).toBe("2 trackers & ads blocked");
  const afterReload = new AdblockStore(runtime, bridge);
  // A second store finds the count in session storage, as one would after a reload.
  expect(afterReload.blockedCount("tab")).toBe(2);
  // Of the six reports, the three from the incognito page and the one from the missing tab are
  // left out: 6 - 3 - 1 = 2.
  expect(adblock.blockedTodayLabel).toBe("2");
  expect(adblock.recentActivity).toMatchObject([
    { hostname: "www.news.example", title: "news.example", blockedCount: 2, allowlisted: false },
  ]);

  await openPage("tab", "https://other.example/");
  // A tab's count belongs to the site it shows, so moving to another host starts from zero.
  expect(adblock.blockedCount("tab")).toBe(0);
  block("tab");
  await vi.waitFor(() => expect(adblock.blockedCount("tab")).toBe(1));

  adblock.toggleTabAllowlist("hidden");
  expect(adblock.panelSubtitle("hidden")).toBe("Shields are down for this site");
  // The exception reaches the incognito partition alone; the ordinary one and the synced list stay
  // empty.
  expect([told.get("secret")?.allowlist, told.get("own")?.allowlist]).toEqual([
    ["secret.example"],
    [],
  ]);
  expect(adblock.sortedAllowlist).toEqual([]);
  expect([...stored].join()).not.toContain("secret");
  // Closing the incognito page is enough to drop its exception, with no further call.
  runInAction(() => runtime.browser.viewTabs.delete("hidden"));
  expect(told.get("secret")?.allowlist).toEqual([]);

  adblock.clearActivity();
  // Clearing removes the sites but not the day's total: 2 from the first site and 1 from the
  // second make 3.
  expect([adblock.totalActivitySites, adblock.blockedTodayLabel]).toEqual([0, "3"]);
});

function isEqual(a: unknown, b: unknown) {
  return JSON.stringify(a) === JSON.stringify(b);
}
