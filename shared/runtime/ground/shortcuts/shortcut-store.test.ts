// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { ForwardedShortcut, ShellShortcuts } from "../../../types/shell-shortcuts.ts";
import { ShortcutStore } from "./shortcut-store.ts";

const focusBrowserTab = vi.fn();
/**
 * Both mocks are shared by the whole module, while the store and the list of calls are new for
 * each test.
 */
const noteChord = vi.fn();
let store: ShortcutStore;
let calls: string[];

beforeEach(() => {
  // Handlers made by `note` look the variable up when they run, so they write to the list of the
  // current test.
  calls = [];
  store = new ShortcutStore({ focusBrowserTab, noteChord });
  store.init();
});

afterEach(() => {
  // Without this the listeners on the shared document would stay, and stores of earlier tests
  // would go on handling keys.
  store.close();
  document.body.replaceChildren();
  window.tovane = undefined;
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** A handler that notes its name; one that declines leaves the key to the next. */
function note(name: string, answer?: boolean) {
  // With no answer given the handler returns undefined, which takes the key; only false declines
  // it.
  return () => {
    calls.push(name);
    return answer;
  };
}

function press(key: string, options: KeyboardEventInit = {}, target: Element = document.body) {
  // The store shows that a key was taken by preventing its default, which has no effect on an
  // event that cannot be cancelled. Bubbling brings keys that an editor left alone back to the
  // document.
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...options });
  target.dispatchEvent(event);
  return event;
}

// Both spellings become the key "escape". Equal priorities keep the order of registration, so
// "urgent" (5) comes before "first" and "second" (0 each), and "second" ends the search. The entry
// with priority 9 is passed over until its scope is active, and then comes first.
test("asks the handlers of a key by priority until one takes it", () => {
  store.register("escape", note("first", false));
  store.register("Escape", note("second"));
  store.register("escape", note("never"));
  store.register("escape", note("urgent", false), { priority: 5 });
  store.register("escape", note("of another scope"), { priority: 9, scope: "Drive" });
  expect(press("Escape").defaultPrevented).toBe(true);
  expect(calls).toEqual(["urgent", "first", "second"]);

  store.setActiveScope("Drive");
  press("Escape");
  expect(calls.at(-1)).toBe("of another scope");
  expect(press("a").defaultPrevented).toBe(false);
});

test("a chord of the program is told before it acts, and no other key is", () => {
  noteChord.mockImplementation(() => void calls.push("told"));
  // The mock outlives this test, and could otherwise add "told" to the calls of later ones.
  onTestFinished(() => void noteChord.mockReset());
  for (const key of ["ctrl+j", "/"]) store.register(key, note(key));
  press("j", { ctrlKey: true });
  press("/");
  // This chord has a modifier but no handler, so it is not told; "/" has a handler but no
  // modifier.
  press("v", { ctrlKey: true });
  expect(calls).toEqual(["told", "ctrl+j", "/"]);
});

test.each([
  [
    "an editor has the keys that it knows, but for those of tabs and the palette",
    "",
    ["w", "f6", "s", "f4", "k"],
  ],
  ["a terminal has each letter with Control that it knows", "shell", ["f6", "s", "f4"]],
])("%s", (_, ownKeys, left) => {
  const editor = document.body.appendChild(document.createElement("div"));
  editor.dataset.ownKeys = ownKeys;
  editor.addEventListener("keydown", (event) => event.key !== "s" && event.preventDefault());
  const keys = ["i", "w", "f6", "s", "f4", "k"];
  for (const key of keys) store.register(`ctrl+${key}`, note(key), { global: true });
  for (const key of keys) press(key, { ctrlKey: true }, editor);
  expect(calls).toEqual(left);
});

test("leaves the keys of a text field and of an input method to them", () => {
  const input = document.body.appendChild(document.createElement("input"));
  store.register("ctrl+c", note("copy"), { global: true });
  store.register("ctrl+w", note("close"), { global: true });
  store.register("ctrl+e", note("sidebar"));
  store.register("enter", note("confirm"), { global: true });

  // Only Ctrl+W gets through: Ctrl+C edits text, which outweighs `global`, and the handler of
  // Ctrl+E is not global.
  for (const key of ["c", "w", "e"]) press(key, { ctrlKey: true }, input);
  press("Enter", { isComposing: true }, input);
  expect(calls).toEqual(["close"]);
  // What the browser sends when it fills in a form.
  input.dispatchEvent(new Event("keydown", { bubbles: true }));
});

test("gives the keys to the top layer, then to what passes through", () => {
  store.register("escape", note("page"));
  store.register("escape", note("passthrough"), { passthrough: true });
  store.pushLayer("palette", { escape: note("palette", false) });
  const closeDialog = store.pushLayer("dialog", { escape: note("dialog", false) });
  // The id is already open, so the first handlers stay and no third layer appears.
  store.pushLayer("dialog", { escape: note("never") });

  // In a text field the passthrough handler is skipped as well, since it is not global: passing a
  // layer and acting in a field are separate permissions.
  press("Escape", {}, document.body.appendChild(document.createElement("input")));
  expect(calls).toEqual(["dialog"]);
  press("Escape");
  expect(calls.slice(1)).toEqual(["dialog", "passthrough"]);
  closeDialog();
  press("Escape");
  expect(calls.slice(3)).toEqual(["palette", "passthrough"]);
});

test("closes a forgotten layer, and none that is shown", () => {
  // The interval that `beforeEach` started runs on real time. The store is closed and started
  // again so that its guard uses the fake clock.
  store.close();
  vi.useFakeTimers();
  const log = vi.spyOn(console, "error").mockReturnValue();
  store.init();
  store.pushLayer("shown", {}, () => true);
  store.pushLayer("forgotten", {});
  // The guard looks every 15 seconds and closes a layer only when it is older than 60. At the
  // fourth look the age is exactly 60 seconds, so the layer stays; the fifth, at 75, closes it.
  vi.advanceTimersByTime(60_000);
  expect(store.layerStack.map(({ id }) => id)).toEqual(["shown", "forgotten"]);
  vi.advanceTimersByTime(600_000);
  expect(store.layerStack.map(({ id }) => id)).toEqual(["shown"]);
  expect(log.mock.calls).toEqual([['[shortcut] layer "forgotten" orphaned (75s) — auto-popping']]);
});

test("lets scopes compete by tier, but not for reserved keys", () => {
  const scope = (id: string, tier: "page" | "extension" | "reserved") =>
    store.registerScope({ id, tier, displayName: id });
  const page = scope("page", "page");
  const extension = scope("extension", "extension");
  page.bind("alt+x", note("page"));
  extension.bind("alt+x", note("extension"));
  // Has the same tier as "extension", so it is asked after it, in the order of registration.
  scope("later", "extension").bind("alt+x", note("later"));
  expect(store.scopesClaimingKey("Alt+X").map(({ scopeId }) => scopeId)).toEqual([
    "extension",
    "later",
    "page",
  ]);
  press("x", { altKey: true });
  extension.dispose();
  press("x", { altKey: true });
  // A layer without any keys still covers the page: scopes that do not pass through are no longer
  // asked.
  store.pushLayer("dialog", {});
  press("x", { altKey: true });
  expect(calls).toEqual(["extension", "later"]);

  // Fixes the size of the set, so a change to the reserved keys has to change this number too.
  expect(store.reservedKeys).toHaveLength(57);
  expect(page.bind("mod+t", note("page"))).toBe(false);
  expect(scope("system", "reserved").bind("mod+t", note("system"))).toBe(true);
});

test("goes on to the next handler when one fails", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const fail = () => {
    throw new Error("broken");
  };
  store.register("escape", fail);
  store.register("escape", note("next"));
  press("Escape");
  expect(calls).toEqual(["next"]);
  expect(log).toHaveBeenCalledWith("[shortcut] handler threw for key", "escape", expect.any(Error));
});

test("tells the shell its keys once a turn, and only when they change", async () => {
  const syncShortcutKeys = vi.fn();
  window.tovane = { syncShortcutKeys };
  store.actForViews();
  const unregister = Array.from({ length: 500 }, (_, index) =>
    store.register(`alt+f${index}`, note("key")),
  );
  // The list is read when the turn ends, not when the sync is requested. The first request came
  // from `actForViews`, before any key existed, yet the single call carries all 500.
  await Promise.resolve();
  expect(syncShortcutKeys).toHaveBeenCalledTimes(1);
  expect(syncShortcutKeys.mock.lastCall?.[0]).toHaveLength(500);

  // The key keeps at least one handler throughout, so the shell's list does not change and no call
  // follows.
  store.register("alt+f0", note("second"));
  unregister[0]?.();
  await Promise.resolve();
  expect(syncShortcutKeys).toHaveBeenCalledTimes(1);
  // The first remover runs a second time here and finds nothing of its own; "alt+f0" stays because
  // of its second handler.
  for (const remove of unregister) remove();
  await Promise.resolve();
  expect(syncShortcutKeys.mock.calls.slice(1)).toEqual([[["alt+f0"]]]);
});

test("handles what the shell forwards from its native views", async () => {
  const shell: Parameters<NonNullable<ShellShortcuts["onShortcutForward"]>>[0][] = [];
  const held: Parameters<NonNullable<ShellShortcuts["onHeldShortcut"]>>[0][] = [];
  const syncHeldShortcutSessions = vi.fn();
  window.tovane = {
    syncHeldShortcutSessions,
    onShortcutForward: (listener) => {
      shell.push(listener);
      return () => void shell.pop();
    },
    onHeldShortcut: (listener) => {
      held.push(listener);
      return () => void held.pop();
    },
  };
  // The store subscribes to the bridge only in `init`, which `beforeEach` called before there was
  // one.
  store.close();
  store.init();
  const forward = (input: Partial<ForwardedShortcut>) =>
    shell[0]?.({ type: "keyDown", key: "w", code: "KeyW", control: true, ...input });
  const keyUp = vi.fn();
  window.addEventListener("tovane-shortcut-keyup", keyUp, { once: true });

  store.register("ctrl+w", note("close"));
  forward({ browserTabId: "tab-1" });
  // Counts as typed in a text field, so the handler, which is not global, is not asked.
  forward({ isEditable: true });
  forward({ type: "keyUp" });
  expect(calls).toEqual(["close"]);
  expect(focusBrowserTab).toHaveBeenCalledWith("tab-1");
  expect(keyUp).toHaveBeenCalledTimes(1);

  const binding = { id: "switcher", triggerKeys: ["Option+Tab"], releaseKeys: ["Alt"] };
  const events = { onTrigger: note("trigger"), onRelease: note("release") };
  const remove = store.registerHeldShortcut({ ...binding, ...events });
  await Promise.resolve();
  // The shell gets the id and the normalized keys, but not the handlers.
  expect(syncHeldShortcutSessions).toHaveBeenCalledWith([
    { id: "switcher", triggerKeys: ["alt+tab"], releaseKeys: ["alt"] },
  ]);
  held[0]?.({ phase: "release", bindingId: "unknown" });
  held[0]?.({ phase: "release", bindingId: "switcher" });
  remove();
  held[0]?.({ phase: "release", bindingId: "switcher" });
  expect(calls).toEqual(["close", "release"]);

  // Each unsubscriber empties its list. `afterEach` closes the store once more, so closing twice
  // must do no harm.
  store.close();
  expect([shell, held]).toEqual([[], []]);
});

test("lists what has a name or a scope, and sums up its state", () => {
  store.register("alt+k", note("a"), { name: "Old" });
  // The list holds one item per scope and key, and the later entry replaces the name "Old".
  store.register("alt+k", note("b"), { name: "Search", global: true });
  store.register("escape", note("c"), { scope: "Drive" });
  store.register("alt+j", note("hidden"));
  expect(store.allShortcuts).toEqual([
    { key: "alt+k", name: "Search", scope: undefined },
    { key: "escape", name: "Drive", scope: "Drive" },
  ]);
  // Two views list the same key. Each call adds an array of its own, so the first disposer leaves
  // the second listing in place, and the item goes only with the last.
  const [stop, stopOther] = [1, 2].map(() => store.listKeys("Drive", { "Ctrl+Enter": "Open" }));
  stop?.();
  expect(store.allShortcuts.at(-1)).toEqual({ key: "ctrl+enter", name: "Open", scope: "Drive" });
  // Listed keys are for display alone: the shell is not told to take them from its views.
  expect(store.registeredKeys).not.toContain("ctrl+enter");
  stopOther?.();
  expect(store.allShortcuts).toHaveLength(2);
  // Sorted by key. One global handler among the two is enough to mark "alt+k" as global.
  expect(store.debugState.keys).toMatchObject([
    { key: "alt+j", count: 1 },
    { key: "alt+k", count: 2, global: true, passthrough: false },
    { key: "escape" },
  ]);
});
