// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { normalizeShortcutKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { Listeners } from "#shared/runtime/ground/stores/listeners.ts";
import { startStrip } from "#shared/runtime/workspace/panes/testing.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import type {
  HeldShortcutRelease,
  HeldShortcutTrigger,
  ModifierFlags,
} from "#shared/types/shell-shortcuts.ts";
import { installKeyboardLayer } from "./keyboard-layer.ts";
import { modifierHoldState } from "./modifier-hold-state.ts";

/**
 * Starts a strip of tabs A, B and C with the layer on it. The bridge is set first, because
 * `followModifiers` subscribes to `window.tovane` when it is called and would not hear one that is
 * set later.
 */
function startLayer(bridge?: ShellBridge) {
  window.tovane = bridge;
  const started = startStrip("ABC");
  const { shortcut } = started.runtime;
  shortcut.init();
  const uninstall = installKeyboardLayer(started.runtime);
  // The hold state is shared by the whole module, so a layer left installed would carry over into
  // the next case.
  onTestFinished(() => {
    uninstall();
    shortcut.close();
    delete window.tovane;
    vi.useRealTimers();
  });
  // Goes straight to the dispatcher without a DOM event. The result tells whether a shortcut took
  // the key.
  const press = (key: string) => shortcut.dispatchShortcut(normalizeShortcutKey(key), true);
  return { ...started, press };
}

/**
 * These events are not cancelable, so `dispatchEvent` returns true and `&&` in the table goes on
 * to the key-up.
 */
const key = (type: string, name: string, init: KeyboardEventInit = { ctrlKey: true }) =>
  window.dispatchEvent(new KeyboardEvent(type, { key: name, ...init }));
/**
 * Stands outside the test because a row of the table sends through it; an empty object reports
 * that no modifier is held.
 */
const flags = new Listeners<ModifierFlags>();

test.each<[string, () => unknown, boolean]>([
  ["a digit", () => key("keydown", "2") && key("keyup", "2"), true],
  ["a letter", () => key("keydown", "k") && key("keyup", "k"), false],
  ["Shift", () => key("keydown", "Shift", { ctrlKey: true, shiftKey: true }), false],
  ["its release", () => key("keyup", "Control", {}), false],
  ["a release that only the shell sees", () => flags.send({}), false],
  ["a plain click", () => window.dispatchEvent(new MouseEvent("pointerdown")), false],
  ["a change of the window", () => window.dispatchEvent(new Event("blur")), false],
])("the numbers of a held Control, and %s", (_name, act, stay) => {
  startLayer({ onModifierFlags: flags.add });
  vi.useFakeTimers();
  // `advanceTimersByTime` returns `vi`, which is truthy, so the result is `cmdHeld` once the time
  // has passed.
  const shownAfter = (ms: number) => vi.advanceTimersByTime(ms) && modifierHoldState.cmdHeld;
  key("keydown", "Control");
  // The numbers appear at exactly 300 ms: not after 299, but after one more.
  expect([shownAfter(299), shownAfter(1)]).toEqual([false, true]);
  act();
  // Asked at once and again a second later, so that a timer left running cannot bring the numbers
  // back unnoticed.
  expect([shownAfter(0), shownAfter(1000)]).toEqual([stay, stay]);
  key("keydown", "Control");
  expect(shownAfter(300)).toBe(true);
});

test("the closing key takes the settings first, then the selection, then the tab, but no chat", () => {
  const { runtime, panes, tabs, id, strip, press } = startLayer();
  runtime.settings.open();
  press("mod+w");
  expect([runtime.settings.isOpen, strip()]).toEqual([false, "ABC"]);
  // With A and B selected, one press closes both and leaves C.
  for (const letter of "AB") tabs.toggleTabSelection(id(letter));
  press("mod+w");
  expect(strip()).toBe("C");
  panes.navigation.openResource({ config: { type: "thread", threadId: "t" }, target: "chat" });
  // The key counts as taken although nothing closes; otherwise it could go on to others.
  expect([press("mod+w"), panes.chat.threadId, strip()]).toEqual([true, "t", "C"]);
  // Leads from the chat back to the strip, whose first tab is now C, so the next press closes it.
  press("mod+1");
  press("mod+w");
  expect(strip()).toBe("");
});

test("the closing key takes only the tab that is chosen beside selected ones", () => {
  const { tabs, id, strip, press } = startLayer();
  for (const letter of "AB") tabs.toggleTabSelection(id(letter));
  // B belongs to the selection, so choosing it keeps both selected. C does not, and the closing
  // key then takes C alone.
  tabs.setActiveTab(id("B"));
  expect(tabs.selectedTabCount).toBe(2);
  tabs.setActiveTab(id("C"));
  press("mod+w");
  expect(strip()).toBe("AB");
});

test("the keys for the next tab lead through the strip, also from a chat", () => {
  const { panes, active, press } = startLayer();
  panes.navigation.openResource({ config: { type: "thread", threadId: "t" }, target: "chat" });
  // Makes A the active tab before the chat pane gets the keyboard, so the next tab is B, and the
  // work pane becomes active with it.
  press("mod+1");
  panes.setActivePane(panes.chat.id);
  press("ctrl+tab");
  expect([active(), panes.activePane.id]).toEqual(["B", panes.work.id]);
});

test("an open dialog keeps the tab that it is about", () => {
  const { runtime, active, press } = startLayer();
  press("mod+1");
  // The layer binds no keys of its own, yet both presses come back false and A stays active.
  const close = runtime.shortcut.pushLayer("dialog", {}, () => true);
  expect([press("ctrl+tab"), press("mod+2"), active()]).toEqual([false, false, "A"]);
  close();
});

test.each([true, false])(
  "the keys of pages and terminals are listed where those open: %s",
  (can) => {
    // Not `startLayer`, which would install the layer before `canOpenTab` could be replaced.
    const { runtime } = startStrip("A");
    vi.spyOn(runtime, "canOpenTab").mockReturnValue(can);
    onTestFinished(installKeyboardLayer(runtime));
    const names = runtime.shortcut.allShortcuts.map(({ name }) => name);
    const asked = ["Close tab", "New terminal", "Bookmark this page"];
    // Closing is listed either way, while the other two follow `can`.
    expect(asked.map((name) => names.includes(name))).toEqual([true, can, can]);
  },
);

test("keys that have nothing to act on are left to others", () => {
  const { runtime, press } = startLayer();
  // Changed after the layer is installed, so this also demands that the conditions are read at the
  // time of the press.
  Object.assign(runtime, { canBrowse: false, canOpenTab: () => false });
  const keys = ["s", "l", "r", "d", "j", "n", "period", "shift+b", "shift+n", "shift+w"];
  // `filter` keeps the keys that were taken, so a failure names them.
  expect([...keys.map((name) => `mod+${name}`), "escape"].filter(press)).toEqual([]);
});

test("the incognito key opens a tab, but in the box of a new tab it is about that", () => {
  const { runtime, tabs, press } = startLayer();
  const setEnabled = vi.spyOn(runtime.incognito, "setEnabled").mockReturnValue();
  const openUrl = vi.spyOn(runtime.browser, "openUrl").mockResolvedValue(null);
  tabs.openThread("t");
  press("mod+shift+n");
  runtime.shortcut.setActiveScope("composer");
  press("mod+shift+n");
  const draft = runtime.panes.chat.openNew();
  press("mod+shift+n");
  // Three presses, three pages: from a thread, from the composer's scope, and from a new chat that
  // does not yet allow incognito.
  expect(openUrl.mock.calls).toEqual(Array(3).fill([{ url: "about:blank", incognito: true }]));
  expect(setEnabled).not.toHaveBeenCalled();
  // Once the draft allows it, the fourth press turns the draft incognito and the count of opened
  // pages stays at 3.
  Object.assign(draft, { allowIncognito: true });
  press("mod+shift+n");
  expect([draft.incognito, openUrl.mock.calls.length]).toEqual([true, 3]);
});

test("the shell's held keys switch tabs, and its menu opens a page that gets what was typed", async () => {
  // These play the shell: the layer subscribes through `add`, and the test sends what the shell
  // would.
  const held = new Listeners<HeldShortcutTrigger | HeldShortcutRelease>();
  const newTab = new Listeners<void>();
  const { runtime, tabs, active } = startLayer({
    onHeldShortcut: held.add,
    menu: { onNewTab: newTab.add },
  });
  const input = { type: "keyDown", key: " " };
  const back = { bindingId: "tab-switcher", phase: "trigger", key: "ctrl+shift+space" } as const;
  held.send({ ...back, input });
  held.send({ bindingId: "tab-switcher", phase: "release", releasedKey: "control" });
  expect(active()).toBe("B");
  // The window has lost the keyboard.
  held.send({ ...back, input });
  // A release that names no key closes the switcher without switching, so B stays active.
  held.send({ bindingId: "tab-switcher", phase: "release" });
  expect([active(), runtime.tabs.switcherOpen]).toEqual(["B", false]);

  const page = tabs.openBrowserTab({ browserTabId: "p" });
  // Resolves to the id of the page opened just above, so the menu's new tab leads to `page`
  // without a real browser.
  vi.spyOn(runtime.browser, "openUrl").mockResolvedValue("p");
  const message = document.createElement("textarea");
  document.body.append(message);
  message.focus();
  newTab.send();
  // The address bar is marked only after the promise of `openUrl` has resolved, hence the wait.
  await vi.waitFor(() => expect(page.addressBarFocused).toBe(true));
  // An input method would write there.
  expect(document.activeElement).not.toBe(message);
  message.remove();
  const init = { bubbles: true, cancelable: true };
  // `dispatchEvent` returns false once a handler prevents the default, so the negation means that
  // the key was taken. The event must be cancelable for that.
  const isKept = (letter: string) =>
    !document.body.dispatchEvent(new KeyboardEvent("keydown", { key: letter, ...init }));
  expect([..."hi"].map(isKept)).toEqual([true, true]);
  expect(page.inputUrl).toBe("hi");
  // Stands for the arrival of the address field: from then on the letter is left to the page, and
  // `!` is not taken.
  const toolbar = document.createElement("div");
  toolbar.dataset.browserToolbar = page.id;
  document.body.append(toolbar);
  expect(isKept("!")).toBe(false);
  toolbar.remove();
});

test("what is typed in a page over the tabs is for neither the address nor the terminal below", () => {
  const { runtime, panes, tabs } = startLayer();
  const field = document.body.appendChild(document.createElement("input"));
  onTestFinished(() => field.remove());
  // The field itself handles nothing, so a prevented default means that the early typing took the
  // letter.
  const isTaken = () =>
    !field.dispatchEvent(
      new KeyboardEvent("keydown", { key: "a", bubbles: true, cancelable: true }),
    );
  const open = [
    () => tabs.openBrowserTab({ browserTabId: "p" }).setAddressBarFocused(true),
    () => {
      const shell = { sessionId: "s", computerId: "c", computerLabel: "" };
      const tab = panes.navigation.openResource({ config: { type: "terminal", ...shell } });
      // Marks the terminal as asked for while it has no view in the document, the state in which
      // letters are kept for it; `typeEarly` is replaced so that they go nowhere.
      Object.assign(tab ?? {}, { isAskedFor: true, typeEarly: () => {} });
    },
  ];
  // The settings are closed first because the round before leaves them open. Each round then tries
  // the letter without and with them.
  const taken = open.map((openTab) => {
    runtime.settings.close();
    openTab();
    const before = isTaken();
    runtime.settings.open();
    return [before, isTaken()];
  });
  expect(taken).toEqual([
    [true, false],
    [true, false],
  ]);
});
