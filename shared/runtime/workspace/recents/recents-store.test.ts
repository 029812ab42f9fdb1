/*
 * Runs the recents store inside a test runtime and checks the merged list, what is written to
 * storage and what comes back from it. The start helper builds the runtime, calls init and hands
 * out a record function that moves the faked clock on before each tab. Starting again on the same
 * storage shows what a later session, another user or another space would see.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { i18n } from "../../../locale/i18n.ts";
import { messageKey } from "../../../locale/message-key.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { HistoryRow } from "../../browser/history/visited-pages.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { createTab } from "../tabs/tab-factories.ts";
import { normalizeRecentUrl } from "./recent-sites.ts";

// Only Date is faked, so promises and timers run as usual while the time stands still until a test
// moves it.
beforeEach(() => void vi.useFakeTimers({ now: 1e12, toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

function start({
  storage = memoryStorage() as RuntimeStorage,
  userId = "anna",
  spaceId = "home",
  recentRows = [] as HistoryRow[],
} = {}) {
  const runtime = testRuntime(
    {
      session: { user: { id: userId, email: "" } },
      space: { currentSpaceId: spaceId },
      browserHistory: { recentRows },
    },
    { storage },
  );
  const { recents } = runtime;
  recents.init();
  // The clock moves on by a millisecond first, so tabs recorded this way have strictly rising
  // times and their order has no ties.
  const record = (config: TabConfig) => {
    vi.setSystemTime(Date.now() + 1);
    recents.recordTab(createTab("tab", config, runtime));
  };
  // The ids come from a function, so each call reads the list as it is at that moment.
  return { runtime, recents, storage, record, ids: () => recents.items.map(({ id }) => id) };
}

/**
 * It has neither a containerId nor a driveItemId, and without one of them a file is not listed.
 * The cases add what they need.
 */
const file = { type: "file", spaceId: "home", filePath: "docs/a.md" } as const;

// Undefined means that the list stays empty. recordTab takes the space of the config before the
// current one, so the file of "other" can't turn up in the list of "home".
test.each<[TabConfig, string | undefined]>([
  [{ ...file, containerId: "c" }, "file:container:home:c:docs/a.md"],
  [{ ...file, driveItemId: "d" }, "file:drive-item:home:d:docs/a.md"],
  [file, undefined],
  [{ ...file, containerId: "c", spaceId: "other" }, undefined],
  [{ type: "browser", url: "https://a.test/" }, undefined],
  [{ type: "thread", threadId: "t" }, "t"],
  [{ type: "terminal", sessionId: "s", computerId: "c", computerLabel: "Mine" }, undefined],
  [{ type: "new" }, undefined],
])("lists %j as %s", (config, id) => {
  const { record, ids } = start();
  record(config);
  expect(ids()).toEqual(id ? [id] : []);
});

test("keeps the newest fifty once each, for their user and space, and no text of a file", () => {
  const { record, storage, recents } = start();
  // Agents 0 to 59, the file and agent 58 once more make 61 different entries, of which 50 are
  // kept. The second 58 replaces the first, so the list begins with 58, the file, 59 and 57.
  for (let n = 0; n < 60; n++) record({ type: "agent", agentId: String(n) });
  record({ ...file, containerId: "c", text: "private" });
  record({ type: "agent", agentId: "58" });

  expect(storage.get(recents.storageKey)).not.toContain("private");
  const again = start({ storage });
  // The first number counts what is recorded for this user and space, the second what the merged
  // list shows of it.
  expect([again.recents.spaceTabItems.length, again.ids().length]).toEqual([50, 10]);
  expect(again.ids().slice(0, 4)).toEqual([
    "agent:58",
    expect.stringContaining("a.md"),
    "agent:59",
    "agent:57",
  ]);
  expect(start({ storage, userId: "ben" }).ids()).toEqual([]);
  expect(start({ storage, spaceId: "other" }).ids()).toEqual([]);
});

test("adds what is stored and sound to what was recorded before the storage was ready", async () => {
  const { record, storage, recents } = start();
  record({ type: "vault" });
  // The entry that was really stored serves as the pattern for the broken ones, so that each
  // differs from a sound one by its fault and its id.
  const [good] = JSON.parse(storage.get(recents.storageKey) ?? "");
  const faults = [
    { config: { type: "gone" } },
    { tabIcon: { kind: "static", icon: "?" } },
    { title: 1 },
    // A page that the history may have lost since.
    { kind: "site" },
  ];
  // The ids "0" to "3" keep the broken entries from being dropped as duplicates of the good one.
  // Only the check for soundness can remove them.
  const broken = faults.map((fault, id) => ({ ...good, id: String(id), ...fault }));
  storage.set(recents.storageKey, JSON.stringify([null, ...broken, good]));

  // With whenReady present, init puts off the load until the promise is fulfilled, so the next
  // record comes before it.
  const late = start({ storage: { ...storage, whenReady: async () => {} } });
  late.record({ type: "skills" });
  // The load was queued first, during init, so a single turn of the promise queue is enough for it
  // to run.
  await Promise.resolve();
  expect(late.ids()).toEqual(["skills", "vault"]);
});

test("forgets the title of a chat that was deleted", () => {
  const { runtime, recents, record, storage } = start();
  record({ type: "thread", threadId: "t", title: "A secret" });
  // Closing the thread has to reach the stored list too, as the title would otherwise remain in
  // storage after the chat is gone.
  runtime.thread.closeEverywhere("t");
  expect([recents.items, storage.get(recents.storageKey)]).toEqual([[], "[]"]);
});

test("sorts tabs, sites and threads together", () => {
  const visit = (url: string, minutesAgo: number, hidden = 0) => ({
    id: url,
    url,
    title: "localhost",
    favicon_url: null,
    last_visit_time: Date.now() - minutesAgo * 60_000,
    visit_count: 1,
    typed_count: 0,
    hidden,
  });
  // The first two differ only in their fragment, so they count as one site and the newer stays.
  // The third is hidden and left out. The last lies a minute ahead of the clock, which puts it
  // before the vault tab.
  const recentRows = [
    visit("http://localhost:81/#a", 9),
    visit("http://localhost:81/", 1),
    visit("http://b.test/", 0, 1),
    visit("https://c.test/", -1),
  ];
  const { runtime, recents, record } = start({ recentRows });
  // A title of blanks counts as none, and 300,000 ms are the five minutes in the expected
  // subtitle.
  runtime.thread.list.syncRows([{ id: "t", title: " ", last_message_at: Date.now() - 300_000 }]);
  record({ type: "vault" });
  expect(recents.items).toMatchObject([
    { id: "https://c.test/" },
    { id: "vault", subtitle: "Vault" },
    { id: "http://localhost:81/", title: "localhost:81" },
    { title: "Untitled thread", subtitle: "5m ago" },
  ]);
});

test("writes once for a tab that opens, and never while a list is restored", async () => {
  const { runtime, recents, storage } = start();
  const { tabs } = runtime.panes.work;
  const set = vi.spyOn(storage, "set");
  // Other parts of the runtime may write to the same storage, so only writes under the key of the
  // recents count.
  const writes = () => set.mock.calls.filter(([key]) => key === recents.storageKey).length;
  tabs.persistence.switchToKey("one");
  tabs.openTab({ type: "vault" });
  expect(writes()).toBe(1);

  // Going away and back restores the vault tab from its saved list. The tab is active again, yet
  // the count stays at one.
  tabs.persistence.switchToKey("other");
  tabs.persistence.switchToKey("one");
  expect([tabs.activeTab?.type, writes()]).toEqual(["vault", 1]);

  tabs.closeAll();
  // With all tabs closed, an active vault tab can only come from opening the recent item.
  await Promise.all(recents.items.map((item) => recents.open(item)));
  expect(tabs.activeTab?.type).toBe("vault");
});

// In the first case the host becomes lower case, the trailing slashes, the fragment and the two
// tracking parameters go, and the others are sorted, so b=2 and a=1 become a=1&b=2. Text that is
// no address still gets lower case and loses its slashes and fragment.
test.each([
  ["https://A.test/x//?b=2&UTM_source=m&a=1&gclid=3#top", "https://a.test/x?a=1&b=2"],
  ["https://a.test?fbclid=1", "https://a.test/"],
  ["No address//#x", "no address"],
])("compares %s as %s", (url, form) => {
  expect(normalizeRecentUrl(url)).toBe(form);
});

test("names its places in the language of the page", ({ onTestFinished }) => {
  const { record, recents } = start();
  record({ type: "vault" });
  record({ type: "agent", agentId: "a" });
  // The active language is shared by the tests of this file. Registering the reset before the
  // switch restores English even when an expectation fails.
  onTestFinished(() => i18n.activate("en"));
  const messages = { [messageKey(["Vault"])]: "Tresor", [messageKey(["Agent"])]: "Vertreter" };
  i18n.loadAndActivate({ locale: "de", messages });
  // Both tabs were recorded before the switch, so the German words show that names are put into
  // the language when the list is read.
  expect(recents.items).toMatchObject([
    { title: "Agent", subtitle: "Vertreter" },
    { title: "Tresor", subtitle: "Tresor" },
  ]);
});
