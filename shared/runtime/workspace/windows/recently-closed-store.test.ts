import { expect, test, vi } from "vitest";
import { startStrip } from "../panes/testing.ts";

test("a closed tab comes back where the strip had drawn it, also behind pins", async () => {
  const { runtime, tabs, id, strip, active } = startStrip("ABCDE");
  tabs.pinTab(id("E"));
  for (const letter of "BEA") tabs.closeTab(id(letter));
  tabs.closeTab(tabs.openBrowserTab({ url: "https://a.test/", incognito: true }).id);
  for (const expected of ["ACD", "EACD", "EABCD"]) {
    await runtime.recentlyClosed.restoreLast();
    expect(strip()).toBe(expected);
  }
  expect([active(), await runtime.recentlyClosed.restoreLast()]).toEqual(["B", null]);
});

test("a closed tab is known in its own space only", async () => {
  const { runtime, tabs, id, strip, goTo } = startStrip("AB");
  const { recentlyClosed } = runtime;
  tabs.closeTab(id("A"));
  const sessionId = recentlyClosed.entries[0]?.sessionId ?? "";
  goTo("b");
  await recentlyClosed.restoreLast();
  await recentlyClosed.restoreBySessionId(sessionId);
  expect([strip(), recentlyClosed.entries]).toEqual(["", []]);
  goTo("a");
  await recentlyClosed.restoreLast();
  expect(strip()).toBe("AB");
});

test("the tab of a deleted thread does not bar the way to older ones", async () => {
  const { runtime, tabs, id, strip } = startStrip("A");
  tabs.closeTab(id("A"));
  tabs.openThread("deleted");
  runtime.thread.closeEverywhere("deleted");
  await runtime.recentlyClosed.restoreLast();
  expect(strip()).toBe("A");
});

test("a toast tells of a tab that does not come back; after a failure it can be tried again", async () => {
  const { runtime, panes, tabs, id } = startStrip("A");
  const { recentlyClosed } = runtime;
  const toast = vi.spyOn(runtime.toast, "error");
  vi.spyOn(panes, "reopenTabIntoPane")
    .mockRejectedValueOnce(new Error())
    .mockResolvedValue(undefined);
  tabs.closeTab(id("A"));
  for (const left of [1, 0]) {
    await recentlyClosed.restoreLast();
    expect(recentlyClosed.entries).toHaveLength(left);
  }
  expect(toast).toHaveBeenCalledTimes(2);
});
