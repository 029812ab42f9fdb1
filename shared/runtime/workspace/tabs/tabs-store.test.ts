import { expect, onTestFinished, test, vi } from "vitest";
import { fileConfig, startPanes, startStrip } from "../panes/testing.ts";

function withFiles(...names: string[]) {
  const page = startPanes();
  const open = (name: string) => page.tabs.openTab(fileConfig(name));
  const idOf = (name: string) => page.tabs.tabs.find(({ title }) => title === name)?.id ?? "";
  for (const name of names) open(name);
  const closeActive = () => {
    page.tabs.closeTab(page.tabs.activeTabId ?? "");
    return page.tabs.activeTab?.title;
  };
  return {
    ...page,
    open,
    closeActive,
    click: (name: string) => page.tabs.setActiveTab(idOf(name)),
  };
}

test("a closed tab gives way to what it opened, then to its siblings, then to its opener", () => {
  const { open, click, closeActive } = withFiles("other", "a", "b");
  click("a");
  open("c");
  open("d");
  click("c");
  expect([closeActive(), closeActive()]).toEqual(["d", "b"]);
  expect(closeActive()).toBe("a");
});

test("after a click on an unrelated tab, the neighbour follows a closed one", () => {
  const { click, closeActive } = withFiles("a", "b", "c", "d");
  click("b");
  expect([closeActive(), closeActive(), closeActive(), closeActive()]).toEqual([
    "c",
    "d",
    "a",
    undefined,
  ]);
});

test("an open tab answers a second request, and moves to the place that it names", () => {
  const { tabs, titles } = withFiles("a", "b");
  expect(tabs.openTab({ type: "vault" }).id).toBe("vault-tab:work");
  tabs.openTab({ type: "vault" });
  tabs.openTab(fileConfig("b"), 0);
  expect([titles(), tabs.activeTab?.title]).toEqual([["b", "a", "Vault"], "b"]);
  expect(() => tabs.openTab({ type: "new" })).toThrow("new is not available as a tab");
});

test("a thread takes the place and the id of an empty new tab, and is closed only by force", () => {
  const { tabs } = startPanes().panes.chat;
  const clock = vi.spyOn(Date, "now").mockReturnValue(5000);
  onTestFinished(() => clock.mockRestore());
  const { id } = tabs.openNewTab();
  tabs.openNewTab();
  tabs.openThread("t");
  tabs.closeTab(id);
  expect(tabs.tabs).toMatchObject([{ id, type: "thread" }]);
  tabs.closeTab(id, { force: true });
  expect(tabs.activeTab).toBeNull();

  const first = tabs.openNewTab();
  tabs.openThread("t");
  clock.mockReturnValue(1000);
  expect(tabs.openNewTab().type).toBe("new");
  expect(first.type).toBe("new");
});

test("closing the selected tabs ends the selection, which a closed tab has left before", () => {
  const { id, strip, tabs } = startStrip("ABCDEF");
  for (const letter of "ADF") tabs.toggleTabSelection(id(letter));
  tabs.closeTab(id("D"));
  expect(tabs.selectedTabCount).toBe(2);
  tabs.closeSelectedTabs();
  expect([strip(), tabs.selectedTabCount]).toEqual(["BCE", 0]);
});

test("a page gets an id and an address; closing ends its record, moving it does not", async () => {
  const { runtime, tabs } = startPanes();
  const closed = vi.spyOn(runtime.browser, "closeBrowserTab");
  const start = tabs.openBrowserTab();
  const page = tabs.openBrowserTab({ url: "http://a.test/" });
  const nearby = tabs.openBrowserTab({ url: "http://192.168.0.2/" });
  expect([start, page, nearby].map(({ url }) => url)).toEqual([
    expect.stringMatching(/^https?:\/\/search\./),
    "https://a.test/",
    "http://192.168.0.2/",
  ]);
  tabs.detachTab(start.id);
  tabs.closeTab(page.id);
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
  expect(closed).toHaveBeenCalledWith(page.browserTabId, { closeViewers: false });
});

test("a file with unsaved edits asks before it closes, and stays when saving fails", async () => {
  const { open, runtime, tabs } = withFiles();
  const remembered = vi.spyOn(runtime.recentlyClosed, "recordTabClose");
  const told = vi.spyOn(runtime.toast, "error");
  const { id, content } = open("a");
  await content.load(runtime);
  content.setText("edited");
  const answer = (label: string) => {
    tabs.closeTab(id);
    tabs.activeCloseConfirm?.confirm.options.find((option) => option.label === label)?.run();
  };
  answer("Cancel");
  answer("Save");
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  expect([tabs.tabCount, tabs.activeCloseConfirm, content.text]).toEqual([1, null, "edited"]);
  answer("Don't save");
  expect(tabs.tabCount).toBe(0);
  expect(remembered.mock.calls[0]?.[0]).not.toHaveProperty("text");
});
