/*
 * Runs the terminal store and its tabs against a fake runtime, with the test playing both the
 * service and the emulator. `startStore` records what is sent and opened, and its `hear`,
 * `reconnect` and `disconnect` call the handler that was registered for the channel. `connectTab`
 * and `showTab` give a tab a screen that is a mere string, so tests can compare the whole text.
 * The `sent` list is shared through a test and emptied between steps, so an expectation sees only
 * what came since the last emptying.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { TerminalTabConfig } from "../../../types/tab-config.ts";
import type { MuxChannelHandler } from "../../ground/realtime/mux-client.ts";
import { testRuntime } from "../../testing.ts";
import { DesktopTerminalStore } from "./desktop-terminal-store.ts";
import { LocationPicker } from "./location-picker.ts";
import type { TerminalScreen } from "./shell-connection.ts";
import type { TerminalLocation } from "./terminal-locations.ts";
import type { TerminalTab } from "./terminal-tab.ts";

// Faked so that the 45 s limit for a shell can be passed at once.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * An online Linux device by default. `values` is spread last, so a test names only the columns
 * that differ.
 */
const computer = (id: string, values: object = {}) => ({
  id,
  label: id,
  type: "device",
  platform: "linux",
  connection_state: "online",
  ...values,
});

function startStore(computers: ReturnType<typeof computer>[], activeRawRows: SqlRow[] = []) {
  const sent: Record<string, unknown>[] = [];
  const opened: TerminalTabConfig[] = [];
  // Replaced when a handler is registered, with the last one winning. The helpers below read it at
  // each call, so they can be made before that; news without a listener is dropped.
  let channel: MuxChannelHandler = {};
  const device = {
    deviceComputerId: "here",
    localControlAvailable: false,
    // Tests change this object after the store has been made, for instance to let the start of a
    // local shell fail.
    spawnLocalTerminal: async () => ({ id: "local" }),
  };
  const toast = { error: vi.fn() };
  const runtime = testRuntime({
    computer: device as never,
    computerSettings: {
      displayComputers: computers as never,
      rowsById: new Map(computers.map((row) => [row.id, row])) as never,
      // The same for each computer, so what makes "away" unreachable in the first test is the
      // `connection_state` of its row.
      displayState: () => "online",
    },
    drive: { data: { activeRawRows } as never },
    mux: {
      registerChannel: (_: string, handler: MuxChannelHandler) => {
        channel = handler;
      },
      isReady: true,
      unregisterChannel() {},
      sendJson: (_: string, message: object) => void sent.push(message as never),
    },
    panes: {
      navigation: { openResource: ({ config }: never) => void opened.push(config) } as never,
    },
    space: { currentSpaceId: "space" },
    toast,
  });
  const store = new DesktopTerminalStore(runtime);
  const hear = (news: object) => channel.onJson?.(news as never);
  return {
    store,
    runtime,
    device,
    toast,
    sent,
    opened,
    hear,
    reconnect: () => channel.onReconnect?.(),
    disconnect: () => channel.onDisconnect?.(),
  };
}

test("a terminal opens on computers that have some and can be reached or woken", () => {
  const terminals = (show: boolean) => ({ config: JSON.stringify({ terminals: { show } }) });
  const offline = { connection_state: "offline" };
  // "away" and "cloud" are both offline, but only the cloud computer can be woken. "phone" and
  // "special" share a type that is not offered by itself, so the config of "special" decides.
  const { store, device } = startStore([
    computer("here"),
    computer("laptop"),
    computer("away", offline),
    computer("cloud", { type: "vorn-sandbox", ...offline }),
    computer("gone", { lifecycle_operation: "unlinked" }),
    computer("without", terminals(false)),
    computer("phone", { type: "other" }),
    computer("special", { type: "other", ...terminals(true) }),
  ]);
  // A function, because the list is read again after `localControlAvailable` has changed; a list
  // kept from before would still lack "here".
  const offered = () => store.computers.map(({ id }) => id);
  expect(offered()).toEqual(["laptop", "cloud", "special"]);
  device.localControlAvailable = true;
  expect(offered()).toEqual(["here", "laptop", "cloud", "special"]);
});

test("the picker lists folders before computers, and what was chosen last before all", async () => {
  const mount = {
    id: "m",
    type: "mount",
    name: "site",
    computer_id: "laptop",
    mount_path: "/site",
  };
  const app = { id: "a", type: "app", name: "Shop", checkout_computer_id: "laptop" };
  // The second app has no `checkout_path`, so it gives no folder and "folder:b" is missing from
  // the keys below.
  const { store, runtime, toast, opened } = startStore(
    [computer("laptop"), computer("cloud")],
    [{ ...app, checkout_path: "/shop" }, { ...app, id: "b" }, mount],
  );
  // Builds a new picker for each reading, so the expectation doesn't depend on whether an open one
  // sorts itself anew.
  const keys = () => new LocationPicker(runtime, store).filtered.map(({ key }) => key);
  expect(keys()).toEqual(["folder:a", "folder:m", "computer:laptop", "computer:cloud"]);
  await store.openTerminalForRow(mount);
  expect(opened).toMatchObject([{ computerId: "laptop", computerLabel: "site", cwd: "/site" }]);
  expect(keys()[0]).toBe("folder:m");
  // No computer "away" is in the list, so this ends in a toast and not in a terminal.
  await store.openTerminalForRow({ ...mount, computer_id: "away" });
  expect(toast.error).toHaveBeenCalledOnce();

  const picker = new LocationPicker(runtime, store);
  // Beyond the end of the four places, so the selection stays on the last one.
  picker.select(9);
  expect(picker.selected?.key).toBe("computer:cloud");
  // Blanks around the query and its case don't count: " SHO " finds "Shop". The selection moves to
  // the one place that is left.
  picker.setQuery(" SHO ");
  expect(picker.filtered).toHaveLength(1);
  expect(picker.selected?.key).toBe("folder:a");
});

// Three stores share one runtime and therefore one storage. `store` makes the choice, `open` is
// told of changed keys as another window would be, and `later` reads the choice when it starts.
// Going through on and off shows that switching off is stored too.
test("the choice for screen readers reaches open windows, and lasts", () => {
  const { store, runtime } = startStore([]);
  const open = new DesktopTerminalStore(runtime);
  const later = new DesktopTerminalStore(runtime);
  for (const isOn of [true, false]) {
    store.toggleScreenReader();
    // Goes through all stored keys, so the test needn't know under which one the choice is kept.
    for (const key of runtime.baseStorage.keys()) open.followStorage(key);
    later.init();
    expect([store, open, later].map((one) => one.hasScreenReader)).toEqual([isOn, isOn, isOn]);
  }
});

/** A tab on another computer, with what its emulator was given. */
function connectTab(store: DesktopTerminalStore, typedBefore = "") {
  // Gives neither a folder nor a shell, so the `cwd` and "bash" in the messages expected below are
  // defaults.
  const config = { type: "terminal", sessionId: "s", computerId: "cloud", computerLabel: "Cloud" };
  const tab: TerminalTab = store.createTab("tab", config as TerminalTabConfig);
  // By default this types an empty string, which must leave no message: the next test expects
  // exactly a resize and a create.
  tab.input(typedBefore);
  return showTab(tab);
}

/**
 * `write` appends, `redraw` replaces and `beginBelow` adds a line break, so the text alone tells
 * whether output, a replay or a new shell has come. `retry` connects the same tab to the same
 * screen again, and `text` reads what stands there at that moment.
 */
function showTab(tab: TerminalTab) {
  let text = "";
  const screen: TerminalScreen = {
    view: { cols: 100, rows: 30 },
    roomAtCursor: 0,
    get drawing() {
      return text;
    },
    write: (data) => {
      text += data;
    },
    redraw: (data) => {
      text = data;
    },
    beginBelow: () => {
      text += "\n";
    },
  };
  tab.connect(screen);
  return { tab, retry: () => tab.connect(screen), text: () => text };
}

test("a tab asks for its shell on each new socket, and keeps its text when that is a new one", () => {
  const { store, sent, hear, reconnect } = startStore([computer("cloud")]);
  const { tab, retry, text } = connectTab(store);
  // The size goes out before the request for the shell. 100 and 30 are those of the fake screen's
  // view.
  const opening = [
    { type: "terminal:resize", sessionId: "s", cols: 100, rows: 30 },
    {
      type: "terminal:create",
      id: "s",
      computerId: "cloud",
      cwd: "",
      shell: "bash",
      openMode: "create",
    },
  ];
  // `splice(0)` returns what was sent and empties the list in one step.
  expect(sent.splice(0)).toEqual(opening);
  const phase = (phase: string) => hear({ type: "terminal:lifecycle", sessionId: "s", phase });
  phase("waking_sandbox");
  expect(tab.statusText).toBe("Waking computer…");
  phase("connected");
  hear({ type: "terminal:output", sessionId: "s", data: "$ " });
  expect(tab.status).toBe("active");

  // After a new socket, "starting_terminal" without a replay means a new shell. The old "$ "
  // stays, and the new prompt begins on the line below it.
  reconnect();
  expect(sent.splice(0)).toEqual(opening);
  phase("starting_terminal");
  phase("connected");
  hear({ type: "terminal:output", sessionId: "s", data: "$ " });
  expect(text()).toBe("$ \n$ ");
  tab.input("a");
  tab.input("b");
  // Confirms the first of the two inputs, so "b" remains open when the socket is replaced.
  hear({ type: "terminal:typed", sessionId: "s", count: 1 });
  sent.length = 0;
  reconnect();
  tab.input("c");
  phase("starting_terminal");
  // Typing "c" has sent nothing yet: input is held back until the shell is connected again.
  expect(sent.splice(0)).toEqual(opening);
  hear({ type: "terminal:replay", sessionId: "s", data: ["whole"] });
  phase("connected");
  expect(text()).toBe("whole");
  // The replay shows that the shell is the old one, so the unconfirmed "b" goes out again, with
  // its running count of 2, and "c" follows it. "a" isn't repeated, as it was confirmed.
  expect(sent.splice(0)).toMatchObject([{ data: "b", count: 2 }, { data: "c" }]);

  // The shell has ended with its computer, and another one has come.
  reconnect();
  // This time no replay comes before "connected", so the open "b" and "c" aren't typed into the
  // other shell.
  phase("connected");
  tab.input("d");
  // Skips the resize and the create of this reconnection.
  expect(sent.slice(2)).toMatchObject([{ data: "d" }]);
  hear({ type: "terminal:replay", sessionId: "s", data: ["whole"] });

  hear({ type: "terminal:exit", sessionId: "s", exitCode: 3 });
  // The line break after "whole" comes from `beginBelow`, and the rest is written by the tab.
  const ended = "whole\n[Process exited with code 3]\r\n[Press Enter to start again]\r\n";
  expect([tab.status, text()]).toEqual(["exited", ended]);
  sent.length = 0;
  // An ended shell isn't asked for again on a new socket. Connecting the view anew only detaches
  // the session and leaves the text as it was.
  reconnect();
  expect(sent).toEqual([]);
  retry();
  expect(text()).toBe(ended);
  expect(sent).toEqual([{ type: "terminal:detach", sessionId: "s" }]);
});

test("Enter starts an ended shell anew, below its text and without what was typed at its end", async () => {
  const { store, sent, hear, disconnect, reconnect } = startStore([computer("cloud")]);
  const { tab, retry, text } = connectTab(store);
  hear({ type: "terminal:output", sessionId: "s", data: "$ " });
  disconnect();
  expect(tab.isCutOff).toBe(true);
  reconnect();
  expect(tab.isCutOff).toBe(false);
  hear({ type: "terminal:exit", sessionId: "s", exitCode: 0 });
  // As in another window.
  retry();
  sent.length = 0;
  // "l" is typed while the shell is ended and is lost, Enter starts the new one, and "w" comes
  // while that is still starting and must reach it.
  for (const key of ["l", "\r", "w"]) tab.input(key);
  // Lets waiting promises run without moving the clock, so that the new session is there.
  await vi.advanceTimersByTimeAsync(0);
  const { sessionId } = tab.shown;
  expect(sessionId).not.toBe("s");
  // Resizes are left out, since only the order of the create and the input matters here.
  expect(sent.filter(({ type }) => type !== "terminal:resize")).toMatchObject([
    { type: "terminal:create", id: sessionId, computerId: "cloud" },
    { type: "terminal:input", sessionId, data: "w" },
  ]);
  hear({ type: "terminal:output", sessionId, data: "$ w" });
  expect(tab.status).toBe("active");
  // A dot matches no line break, so the pattern allows just the old prompt, the two closing lines
  // and the new output, and neither "l" nor a blank line between them.
  expect(text()).toMatch(/^\$ \n.*\r\n.*again\]\r\n\$ w$/);
});

test("what was typed before the tab had a view goes to its shell, once", () => {
  const { store, sent } = startStore([computer("cloud")]);
  const { retry } = connectTab(store, "ls");
  // Looks only at input, so what else a retry sends doesn't count.
  const typed = () => sent.splice(0).filter(({ type }) => type === "terminal:input");
  expect(typed()).toMatchObject([{ data: "ls" }]);
  retry();
  expect(typed()).toEqual([]);
});

test("a shell that does not come is given up after 45 s, and can be tried again", () => {
  const { store, sent, hear } = startStore([computer("cloud")]);
  const { tab, retry, text } = connectTab(store);
  // Nothing has been heard since the tab asked for its shell, so the whole limit passes.
  vi.advanceTimersByTime(45_000);
  expect(tab.status).toBe("disconnected");
  // Output that comes after the tab has given up is not drawn and doesn't bring it back.
  hear({ type: "terminal:output", sessionId: "s", data: "late" });
  expect(text()).not.toContain("late");
  sent.length = 0;
  retry();
  // Unlike the first opening, another try detaches the session before it asks for it again.
  expect(sent.map(({ type }) => type)).toEqual([
    "terminal:detach",
    "terminal:resize",
    "terminal:create",
  ]);
  // A reported error ends the wait at once, and its text is kept as the `failure`. It can be tried
  // again just as after the time limit.
  hear({ type: "terminal:error", sessionId: "s", error: "The computer is offline." });
  expect([tab.status, tab.failure]).toEqual(["disconnected", "The computer is offline."]);
  retry();
  hear({ type: "terminal:output", sessionId: "s", data: "$ " });
  expect(tab.status).toBe("active");
});

test("what is typed before the places are drawn looks for one, and opens none", () => {
  const { store, sent } = startStore([computer("cloud")]);
  const tab = store.createTab("tab", { type: "terminal", phase: "picking" } as TerminalTabConfig);
  // The query goes "c", "cl", past Enter without a change, "clx", back to "cl", and ends as "clo".
  for (const key of ["c", "l", "Enter", "x", "Backspace", "o"]) tab.typeEarly(key);
  expect([tab.picker?.query, tab.isOpening, sent]).toEqual(["clo", false, []]);
});

test("what was typed for a folder that is gone runs nowhere else", async () => {
  const { store, runtime, device, toast, sent } = startStore([computer("here"), computer("cloud")]);
  device.localControlAvailable = true;
  device.spawnLocalTerminal = () => Promise.reject(new Error('There is no folder "/site".'));
  const tab = store.createTab("tab", { type: "terminal", phase: "picking" } as TerminalTabConfig);
  // There are no folders here, so the two computers come in their given order.
  const [here, cloud] = new LocationPicker(runtime, store).filtered;
  for (const [place, command] of [[here, "rm -r build"] as const, [cloud, "ls"] as const]) {
    // Not awaited yet, because the command has to be typed while the place is still being opened.
    // The first choice fails and its command must go with it; the second succeeds and keeps "ls".
    const choice = tab.choose(place as TerminalLocation);
    tab.input(command);
    await choice;
  }
  expect(toast.error).toHaveBeenCalledWith('There is no folder "/site".');
  // The tab gets its view only now, so whatever input it still holds is sent here.
  showTab(tab);
  expect(sent.filter(({ type }) => type === "terminal:input")).toMatchObject([{ data: "ls" }]);
});

test("the panel comes back with the shell that was begun there last", () => {
  const { store, device } = startStore([computer("here")]);
  device.localControlAvailable = true;
  // A link whose methods do nothing lets the local shell open without a connection. It reports
  // nothing either, so the test sets the "exited" status itself.
  vi.spyOn(store, "openLink").mockReturnValue({
    ...{ input() {}, adapt() {}, kill() {}, close() {} },
  });
  store.dock.show();
  const tab = store.dock.terminal as TerminalTab;
  showTab(tab);
  const first = tab.sessionId;
  tab.setStatus("exited");
  tab.input("\r");
  const second = tab.sessionId;
  store.dock.hide();
  store.dock.show();
  // Enter has begun a session of its own, and showing the panel again must return to that one and
  // not to the first.
  expect([second === first, store.dock.terminal?.sessionId]).toEqual([false, second]);
});
