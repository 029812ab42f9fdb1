/*
 * Checks how a list of tabs is written, restored and exchanged for that of another space. Two
 * calls of startPanes with the same memoryStorage act as two runs of the program. The timers are
 * fake, so delayed writes and idle work happen only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { memoryStorage } from "../../testing.ts";
import { fileConfig, startPanes, workKey } from "../panes/testing.ts";
import { tabWriteDelayMs } from "./tab-persistence.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(tabWriteDelayMs);

test("a burst of changes is written once per 100 ms, and no change never", async () => {
  const storage = memoryStorage();
  const set = vi.spyOn(storage, "set");
  // Counts the writes under this one key, as the storage may receive others.
  const writes = () => set.mock.calls.filter(([key]) => key === workKey).length;
  const { tabs } = startPanes(storage);
  await settle();
  // Thirty changes, 10 ms apart, take 300 ms. The first change of a burst starts the delay and
  // later ones do not prolong it, so ten changes share each write, which makes three.
  for (let step = 0; step < 30; step++) {
    tabs.openTab(fileConfig(`${step}.md`));
    await vi.advanceTimersByTimeAsync(10);
  }
  await settle();
  expect(writes()).toBe(3);

  // Selecting the active tab again and starting from the same storage both leave the stored text
  // as it was, and persist skips a text that it already knows.
  tabs.setActiveTab(tabs.activeTabId ?? "");
  startPanes(storage);
  await settle();
  expect(writes()).toBe(3);
});

test("each space has its own tabs, and those that it leaves are ended", () => {
  const { goTo, tabs, titles } = startPanes();
  const first = tabs.openTab(fileConfig("a.md"));
  const second = tabs.openTab({ type: "vault" });
  const disposed = vi.spyOn(first.content, "dispose");
  goTo("b");
  expect([titles(), disposed.mock.calls.length]).toEqual([[], 1]);
  // The way back leads through no space at all, which must not cost the list of "a".
  goTo(null);
  goTo("a");
  expect(tabs.tabs.map(({ id }) => id)).toEqual([first.id, second.id]);
  // The first tab was active when the second opened, and so became its opener; that link is stored
  // with the list.
  expect([tabs.activeTabId, tabs.getOpener(second.id)]).toEqual([second.id, first.id]);
});

test("an extension's page is there again after another space, but not in the next run", () => {
  const storage = memoryStorage();
  const { goTo, tabs } = startPanes(storage);
  const { id, browserTabId } = tabs.openBrowserTab({ url: "chrome-extension://abc/note.html" });
  goTo("b");
  goTo("a");
  // The page's browserTabId is still among the view tabs of the running browser service, so
  // restoreTab accepts the entry.
  expect(tabs.tabs).toMatchObject([{ id, browserTabId }]);
  goTo("b");
  // The entry still lies in storage, but the browser service of a new run has no view tab with
  // that id.
  expect(startPanes(storage).titles()).toEqual([]);
});

test("pinned pages are opened behind the others once the start is over", async () => {
  const storage = memoryStorage();
  const { tabs } = startPanes(storage);
  const pinned = tabs.openBrowserTab({ url: "https://alarms.test" });
  tabs.pinTab(pinned.id);
  const other = tabs.openBrowserTab({ url: "https://news.test" });
  tabs.openTab({ type: "vault" });
  await settle();
  const { dormantTabIds } = startPanes(storage).tabs;
  // The vault was active last, and selecting it on restore wakes it. The other two stay dormant.
  expect([...dormantTabIds]).toEqual([pinned.id, other.id]);
  // Gives whenIdle the time to call openPinnedPages, which wakes pinned browser tabs only.
  await vi.advanceTimersByTimeAsync(5000);
  expect([...dormantTabIds]).toEqual([other.id]);
});

test("an entry that cannot be read costs no other", () => {
  const storage = memoryStorage();
  const stored = [
    { ...fileConfig("spoilt.md"), spaceId: undefined },
    null,
    { type: "new" },
    { type: "vault" },
    { type: "vault" },
    { type: "skill", spaceId: "a", containerId: "c", filePath: "SKILL.md" },
    { type: "app", spaceId: "a", appId: "x", appName: "" },
    { type: "browser" },
  ];
  storage.set(workKey, JSON.stringify({ tabs: stored, tabIds: ["gone"], activeTabId: "gone" }));
  const { tabs } = startPanes(storage);
  // The second vault is dropped because both would have the same singleton id. The number in
  // "restored-file-5" is the place in the stored list, counted with the entries that were dropped.
  expect(tabs.tabs).toMatchObject([
    { id: "vault-tab:work" },
    { id: "restored-file-5", title: "SKILL.md" },
    { appId: "x" },
    { url: expect.stringMatching(/^https?:\/\/search\./), browserTabId: expect.any(String) },
  ]);
  // The stored active id belongs to no restored tab, so the first tab takes over.
  expect(tabs.activeTabId).toBe("vault-tab:work");
});

test("a list of tabs holds no text of its files", async () => {
  const storage = memoryStorage();
  const { tabs } = startPanes(storage);
  tabs.openBrowserTab({ url: "https://secret.test", incognito: true });
  tabs.openTab({ ...fileConfig("a"), text: "as it was" }).content.setText("edited");
  await settle();
  expect(storage.get(workKey)).toContain('"filePath":"a"');
  // Neither the text given on opening, nor the edit, nor the incognito page may reach storage.
  expect(storage.get(workKey)).not.toMatch(/as it was|edited|secret/);
  const [tab] = startPanes(storage).tabs.tabs;
  expect(tab).toMatchObject({ type: "file", content: { loadState: "loading" } });
});
