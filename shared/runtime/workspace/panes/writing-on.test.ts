// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PanelSpec } from "../../../types/overlay.ts";
import { getOverlayClient } from "../../ground/overlay/overlay-client.ts";
import { catchFirstWords } from "../../ground/page/first-words.ts";
import { takeFirstWords } from "../../ground/page/take-first-words.ts";
import { memoryStorage } from "../../testing.ts";
import { fileConfig, startPanes } from "./testing.ts";
import { forgetWriting, goOnIn, storeNewChat, storeWriting } from "./writing-on.ts";

// The fake clock lets a test step through the waiting for a place to write, and emptying the body
// removes fields that an earlier test left.
beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  document.body.innerHTML = "";
});

/** What has been typed by the time the panes of the next page open. */
function writeEarly(words: string) {
  catchFirstWords();
  const field = document.querySelector<HTMLTextAreaElement>("#first-words");
  // Appended, so that a second call adds to words still in the field. Setting `value` fires no
  // event, so `input` is dispatched by hand.
  if (field) field.value += words;
  field?.dispatchEvent(new Event("input"));
}

/** The page loads anew while the user writes in a tab, whose view is still to come. */
function reloadWhileWriting(words: string) {
  // Shared by both runtimes: the second finds the tab there under the same id, which
  // `resumeWriting` compares with the stored one.
  const storage = memoryStorage();
  const { panes, tabs } = startPanes(storage);
  const config = { type: "desktop", computerId: "c", computerLabel: "c" } as const;
  panes.navigation.openResource({ config });
  // The second runtime starts within the same test step, so the tabs have to be in the storage by
  // then.
  panes.flush();
  // Reads the focused element for its search text, so it has to run before `writeEarly` brings in
  // another field.
  storeWriting(tabs.activeTab);
  writeEarly(words);
  return startPanes(storage);
}

test("a message gets nothing of what was typed for a dialog, also while no tab shows", async () => {
  // This stores no tab id. As no tab is open either, `findTab` has to give null and not take two
  // missing ids for a match.
  storeWriting(null);
  writeEarly("secret");
  startPanes();
  const take = vi.fn();
  takeFirstWords(take);
  await vi.advanceTimersByTimeAsync(500);
  expect(take.mock.calls).toEqual([[""]]);
});

// For "New na" the stored name differs from "Old", so the next page starts with an empty original
// name, and going back to "Old" counts as a change. For "Old" nothing differs, the original stays
// "Old", and committing it renames nothing.
test.each([
  ["New na", [["t", "Old"]]],
  // Somebody else may have named it since.
  ["Old", []],
])(
  "the name %j of a chat goes on in the next page, where the old one stores %j",
  async (name, stored) => {
    const { frame } = startPanes().runtime;
    frame.startEditingThread("t", "Old");
    frame.updateEditingThreadValue(name);
    storeWriting(null, frame);
    const next = startPanes().runtime;
    expect(next.frame.editingThreadValue).toBe(name);
    const rename = vi.spyOn(next.thread, "renameThread").mockResolvedValue();
    next.frame.updateEditingThreadValue("Old");
    await next.frame.commitEditingThread();
    expect(rename.mock.calls).toEqual(stored);
  },
);

test.each([400, 500])(
  "a conversation that is begun meanwhile gets what was typed for it in %i ms",
  async (ms) => {
    storeWriting(null);
    writeEarly("secret");
    document.querySelector("textarea")?.blur();
    startPanes();
    // Both takers report to this one mock, so a call of the first, which the second is to replace,
    // would show in the result.
    const take = vi.fn();
    takeFirstWords(() => take("the last conversation"));
    writeEarly("Hello");
    await vi.advanceTimersByTimeAsync(ms);
    takeFirstWords(take);
    expect(take.mock.calls.map(([words]) => words)).toEqual(["Hello"]);
  },
);

// Each row has the words typed early, the texts inserted, and what the search field held before.
// The old search and the new words arrive as one text: "a search" and " goes on" give "a search
// goes on". A line break becomes a space, and the two control characters in a row leave a single
// one.
test.each([
  ["", []],
  ["", ["a search"], "a search"],
  [" goes on", ["a search goes on"], "a search"],
  ["ls\n", ["ls "]],
  // As a web page may have put them into the clipboard: the first of them runs a line.
  ["ls\x0f\x1b[A", ["ls [A"]],
])("%j comes into the field that it was for as %j", (words, inserted, search = "") => {
  document.body.innerHTML = `<input data-search value="${search}">`;
  // `storeWriting` takes the search text from the focused field only, so the focus has to be here
  // before the reload.
  document.querySelector("input")?.focus();
  const { tabs } = reloadWhileWriting(words);
  const insert = vi.fn();
  Object.assign(document, { execCommand: insert });
  const layer = document.body.appendChild(document.createElement("div"));
  // These two attributes are what the selector in `resumeWriting` looks for; without the id of the
  // restored tab the words would go on waiting.
  Object.assign(layer.dataset, { tabContent: "true", tabId: tabs.activeTab?.id });
  const field = layer.appendChild(document.createElement("input"));
  // The new field is marked as a search only if there was something in the old one.
  field.toggleAttribute("data-search", search !== "");
  // The focus alone brings the words in: no timer is advanced before the check.
  field.focus();
  expect(insert.mock.calls.map(([, , text]) => text)).toEqual(inserted);
});

test("a palette that is opened meanwhile gets nothing of it, and the tab all once that has closed", async () => {
  const { runtime, tabs } = reloadWhileWriting("ls");
  const layer = document.body.appendChild(document.createElement("div"));
  Object.assign(layer.dataset, { tabContent: "true", tabId: tabs.activeTab?.id });
  // The tab has only text and no field to insert into, so the words reach it as single keys
  // through the relay.
  layer.append("A page");
  let typed = "";
  const sendOn = ({ key }: KeyboardEvent) => {
    typed += key;
  };
  // Can be set after the start, because `typeAgain` reads the relay only when it sends the words.
  runtime.shortcut.borrowedKeyboard.relay = { sendOn, drop() {}, replay() {} };
  const field = document.activeElement as HTMLElement;
  field.blur();
  const panel = { id: "palette", kind: "modal" } as PanelSpec;
  void getOverlayClient()?.openPanel(panel);
  // The palette stays open for this whole second, and the words have to be kept, neither sent nor
  // lost.
  await vi.advanceTimersByTimeAsync(1000);
  expect(typed).toBe("");
  void getOverlayClient()?.closePanel(panel.id);
  field.focus();
  await vi.advanceTimersByTimeAsync(500);
  expect(typed).toBe("ls");
});

test("the message box gets the keyboard when the tab has closed that was still to come", async () => {
  // No element for the tab is added to the document, so its selector matches nothing and the words
  // stay held back.
  const { panes, tabs } = reloadWhileWriting("ls");
  expect(panes.activePane).toBe(panes.work);
  const take = vi.fn();
  takeFirstWords(take);
  await vi.advanceTimersByTimeAsync(5000);
  expect(take).not.toHaveBeenCalled();
  // Without the tab `findTab` gives null, so there is no place left to wait for. The message box
  // is then called with an empty string: it gets its turn, but not "ls".
  tabs.closeAll();
  await vi.advanceTimersByTimeAsync(500);
  expect(take.mock.calls).toEqual([[""]]);
});

test("what is typed after a file was dragged here is for its editor, once that is there", () => {
  const { runtime, tabs } = startPanes();
  const tab = tabs.openTab(fileConfig("a"));
  if (tab.type !== "file") throw new Error("It is no file.");
  // A place to show, while `readPlace` is not set yet, is what makes `goOnIn` catch the words for
  // the editor.
  tab.takeOverView({ place: { anchor: 0, head: 0, top: 0 } });
  goOnIn(tab, runtime);
  const field = document.activeElement as HTMLTextAreaElement;
  field.value = "Hello";
  let written = "";
  tab.takeEarlyWords?.((words) => {
    written = words;
  });
  // Handing over the words also takes the field out of the document.
  expect([written, field.isConnected]).toEqual(["Hello", false]);
});

test("a file that is on its way gets nothing of what was typed for the message before", () => {
  const tab = startPanes().tabs.openTab(fileConfig("a"));
  if (tab.type !== "file") throw new Error("It is no file.");
  writeEarly("Hello");
  // Comes after "Hello" was typed, which draws the line: the file gets an empty string, and the
  // message still gets its word.
  tab.catchEarlyWords();
  const take = vi.fn();
  tab.takeEarlyWords?.((words) => take(words));
  takeFirstWords((words) => take(words));
  expect(take.mock.calls).toEqual([[""], ["Hello"]]);
});

test("a file that was dragged to where its editor is goes on in that", () => {
  const { runtime, tabs } = startPanes();
  const tab = tabs.openTab(fileConfig("a"));
  if (tab.type !== "file") throw new Error("It is no file.");
  const place = { anchor: 0, head: 0, top: 0 };
  // With `readPlace` set the editor counts as present, so `goOnIn` brings in no field to catch
  // words.
  tab.readPlace = () => place;
  tab.takeOverView({ place });
  goOnIn(tab, runtime);
  expect(document.querySelector("textarea")).toBeNull();
});

test.each([
  { type: "browser", browserTabId: "page", url: "https://site.example/" } as const,
  { type: "app", appId: "board", appName: "Board", spaceId: "s" } as const,
])(
  "the page of a tab ($type) that was dragged here gets what was typed before it came",
  (config) => {
    const { runtime, tabs } = startPanes();
    const tab = tabs.openTab(config);
    const steps: string[] = [];
    // `push` returns the new length, which is at least 1, so this notes the view and answers true.
    const writeOn = async (view: string | null) => steps.push(view ?? "") > 0;
    vi.stubGlobal("tovane", { focus: { writeOn } });
    onTestFinished(() => void vi.unstubAllGlobals());
    const sendOn = ({ key }: KeyboardEvent) => void steps.push(key);
    runtime.shortcut.borrowedKeyboard.relay = { sendOn, drop() {}, replay() {} };
    vi.spyOn(runtime.browser, "focusPage").mockImplementation((id) => void steps.push(id));
    writeEarly("Hi");
    goOnIn(tab, runtime);
    const page = config.type === "app" ? `appPreview:${tab.id}` : "page";
    // The letters have to be sent before the page takes the keyboard, or they would come after
    // what is typed into it directly.
    expect(steps).toEqual(["H", "i", page]);
    expect(runtime.shortcut.borrowedKeyboard.awaitsPage).toBe(true);
  },
);

test("an empty page that was dragged here gets it into its address, after what was typed there before", () => {
  const { runtime, tabs } = startPanes();
  const tab = tabs.openBrowserTab({ browserTabId: "page", url: "about:blank" });
  // Marks the address as typed, so `goOnIn` keeps it and appends: "site." and "example" give
  // "site.example".
  tab.takeOverTypedAddress("site.");
  writeEarly("example");
  goOnIn(tab, runtime);
  const { awaitsPage } = runtime.shortcut.borrowedKeyboard;
  // The address bar belongs to the window itself, so the keyboard is not told to await a page.
  expect([tab.inputUrl, tab.addressBarFocused, awaitsPage]).toEqual(["site.example", true, false]);
});

test("who was in a new conversation as the page went is there again, but not in the next space", () => {
  storeNewChat();
  // The session storage outlives this test, and the mark in it would open a new conversation in
  // the next one.
  onTestFinished(forgetWriting);
  const { panes, goTo } = startPanes();
  expect(panes.chat.draft).not.toBeNull();
  goTo("b");
  expect(panes.chat.draft).toBeNull();
});
