/*
 * Runs the panes of a window through whole sequences of user steps and checks what is open, active
 * and stored afterwards. A test starts a runtime with `startPanes`, at times over a storage it has
 * filled or with parts of the session replaced, then acts on the chat column, the work area or
 * their shared navigation. `goTo` changes the space, which makes the store switch its tabs to
 * another scope or, for null, close them all. Storage is what outlives a start, so two starts over
 * the same one act as two visits on one device.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { threadTabConfig } from "../../conversation/thread/tab/thread-tab-config.ts";
import { memoryStorage } from "../../testing.ts";
import { fileConfig, startPanes } from "./testing.ts";

test("the chat column keeps the 12 threads shown last, and older ones that hold unsent text", () => {
  const storage = memoryStorage();
  storage.set("tovane:local:u:undefined:drafts", '{"t1":{"text":"unsent"}}');
  const { chat } = startPanes(storage).panes;
  for (let index = 0; index < 16; index++) {
    chat.open(threadTabConfig(`t${index}`));
    if (index === 10) chat.open(threadTabConfig("t0"));
  }
  const kept = chat.tabs.threadTabs.map(({ threadId }) => Number(threadId.slice(1)));
  // Showing t0 again after t10 makes the order of last showing t1 to t10, t0, t11 to t15. The last
  // 12 of these are t5 to t10, t0 and t11 to t15; t1 is the thirteenth, kept for its draft. t2, t3
  // and t4 go.
  expect(kept).toEqual([0, 1, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15]);
});

test("a draft stays until a thread is shown, or a request brings a text of its own", () => {
  const { chat, navigation } = startPanes().panes;
  const draft = chat.openNew();
  expect(chat.openNew()).toBe(draft);
  // In the background the thread gets its tab, but the draft stays in view and the sidebar marks
  // no thread.
  navigation.openResource({ config: threadTabConfig("t"), activate: false });
  expect([chat.draft, chat.sidebarActive]).toEqual([draft, null]);
  expect(chat.openNew({ type: "new", input: { text: "Hello" } }).input.text).toBe("Hello");
  navigation.openResource({ config: threadTabConfig("t") });
  expect([chat.draft, chat.sidebarActive]).toEqual([null, { threadId: "t" }]);
});

test("makes the main thread behind a conversation that began before the assistant was known", () => {
  const showInChats = vi.fn(async () => "main");
  const agents = observable({ spaceAssistant: null as { id: string } | null, showInChats });
  const { panes } = startPanes(memoryStorage(), {
    agents: agents as never,
    session: {
      activeSession: { type: "user", userId: "u", email: "" },
      user: { id: "u", email: "" },
    },
    syncStatus: { hasSynced: true },
  });
  panes.chat.open(threadTabConfig("t"));
  expect(showInChats).not.toHaveBeenCalled();
  // The expectation below follows without a wait, so the call has to come as soon as this action
  // ends.
  runInAction(() => {
    agents.spaceAssistant = { id: "tovane" };
  });
  expect(showInChats.mock.calls).toEqual([["tovane", expect.any(Function)]]);
  expect(panes.chat.threadId).toBe("t");
});

test("a maximized work area gives way to a conversation, and without a space all is closed", () => {
  const { goTo, panes } = startPanes();
  const { chat, work } = panes;
  panes.setPaneMaximized("work", true);
  expect([work.visible, panes.activePaneId]).toEqual([true, "work"]);
  // A thread goes to the chat pane, and making that pane active takes the maximized state from the
  // other.
  panes.navigation.openResource({ config: threadTabConfig("t") });
  expect([work.maximized, panes.isActivePaneTab(chat.tab?.id ?? "")]).toEqual([false, true]);
  goTo(null);
  expect([work.visible, chat.tab, chat.draft?.type]).toEqual([false, null, "new"]);
});

test("the keys of a device that works as a computer are for its work area from the start", () => {
  const { panes } = startPanes(memoryStorage(), {
    session: { activeSession: { type: "computer", computerId: "c" }, isLoggedInAsComputer: true },
  });
  // The scope switch at the start ends by making the work pane active for such a session, though
  // the store begins with "chat".
  expect([panes.activePaneId, panes.work.focused]).toEqual(["work", true]);
});

test("a pinned page that another window shows stays there, and opens here once more", () => {
  const { panes, tabs } = startPanes();
  const isShownElsewhere = (id: string) => id === "there";
  // The stub takes the place of the part that loads late. It needs `close`, since closing the
  // store calls it.
  Object.assign(panes, { background: { current: { isShownElsewhere }, close() {} } });
  const page = { type: "browser", url: "https://a.test/", title: "A" } as const;
  panes.sidebarPins.pinConfig({ ...page, browserTabId: "there" }, "A");
  const [pin] = panes.sidebarPins.pinnedItems;
  // The first press finds no page here with this address, so it drops the id and opens a new one.
  // The second finds that page by its address and reuses its id. Two pins with two addresses thus
  // make two tabs after four presses.
  for (let press = 0; press < 2; press++) panes.sidebarPins.activate(pin?.id ?? "");
  tabs.pinConfig({ ...page, url: "https://b.test/", browserTabId: "there" }, "B");
  const [inStrip] = tabs.pinnedItems;
  for (let press = 0; press < 2; press++) tabs.activatePin(inStrip?.id ?? "");
  const ids = tabs.tabsOfType("browser").map((tab) => tab.browserTabId);
  expect([ids.length, ids.includes("there")]).toEqual([2, false]);
});

test("a snapshot holds no incognito pages", () => {
  const { panes, tabs } = startPanes();
  panes.chat.open(threadTabConfig("t"));
  tabs.openBrowserTab({ url: "https://secret.test", incognito: true });
  panes.navigation.openResource({ config: { type: "vault" } });
  tabs.openTab(fileConfig("a.md"));
  const { chat, work } = panes.snapshot;
  // The incognito page was opened before the other two, so it would stand in this list if it were
  // kept.
  expect([chat.threadId, work.tabs.map(({ type }) => type)]).toEqual(["t", ["vault", "file"]]);
});

test("going back opens what a pane showed before, and the way forward stays", () => {
  const { panes, titles } = startPanes();
  const { history } = panes.work;
  for (const name of ["a", "b", "c"]) panes.navigation.openResource({ config: fileConfig(name) });
  history.back();
  history.back();
  expect([panes.work.activeTab?.title, history.canGoBack]).toEqual(["a", false]);
  history.forward();
  // Each file takes the preview place of the one before, so only c is left until going back adds b
  // and a. The index goes 2, 1, 0, 1, and the three entries stay because showing the current entry
  // records nothing.
  expect([titles(), history.entries.length, history.index]).toEqual([["c", "b", "a"], 3, 1]);
});

test("what was being written for a space that is lost goes on as a new conversation of the next", async () => {
  const storage = memoryStorage();
  const open = (id: string) =>
    startPanes(storage, {
      session: { activeSession: { type: "user", userId: id, email: "" }, user: { id, email: "" } },
    });
  const { goTo, panes, runtime, tabs } = open("u");
  const { chat } = panes;
  const team = { id: "a", identifier: "a", name: "Team", createdAt: 1, updatedAt: 1 };
  chat.openNew().input.type("A plan");
  const { content } = tabs.openTab({ ...fileConfig("a.txt"), text: "Ann\nBen\nCem" });
  // Two lines are added around Ben, which is unchanged. The draft gets the whole stretch from the
  // first change to the last, so Ben comes along, while Ann and Cem do not.
  content.setText("Ann\nAnton\nBen\nBea\nCem");
  // Not shown since the page began.
  const edit = { fingerprint: "", start: 0, removeCount: 0, insertText: "Dora" };
  runtime.unsent.entriesOf("u", "files").put("container:a:c:c.txt", edit);
  tabs.openTab(fileConfig("c.txt"));
  // 80,000 characters are too long for the message box, so this text arrives as an attached file.
  const long = "A line.\n".repeat(10_000);
  tabs.openTab({ ...fileConfig("b.txt"), text: "Begun" }).content.setText(long);
  chat.leaveLostSpace(team);
  goTo("b");
  const written = "A plan\n\nAnton\nBen\nBea\n\nDora";
  expect([chat.draft?.input.submitText, chat.waitsForPress]).toEqual([written, true]);
  expect(chat.draft?.input.pendingFiles).toMatchObject([{ name: "b.txt", status: "ready" }]);
  expect(runtime.toast.messages.map(({ message }) => message)).toEqual([
    expect.stringContaining("Team"),
  ]);

  // It was their last one, and the next comes another day. It is for nobody else on this device.
  chat.leaveLostSpace(team);
  goTo(null);
  await runtime.unsent.flush();
  // The other user starts first, which also shows that their start doesn't use up what is kept for
  // "u".
  const textOfNext = (userId: string) => open(userId).panes.chat.draft?.input.submitText;
  expect([textOfNext("v"), textOfNext("u")]).toEqual([undefined, written]);
});
