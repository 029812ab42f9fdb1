// @vitest-environment happy-dom
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { System } from "#platform/desktop/contract.ts";
import { readJsonLines } from "#shared/device/json-lines.ts";
import type { ComputerCall } from "#shared/types/computer-line.ts";
import { argumentsOf, printedLines, servingShell } from "../testing.ts";
import { showAgentNotifications } from "./agent-notifications.ts";
import type { RunDeviceProgram } from "./device-program.ts";

/** A daemon that answers each call with its method's name, but none to "sleep". */
function startDaemon(home: string) {
  const path = join(home, "daemon/daemon.sock");
  mkdirSync(dirname(path), { recursive: true });
  // A socket file left over at this path would make listen fail.
  rmSync(path, { force: true });
  const sockets = new Set<Socket>();
  const heard = vi.fn();
  // Writes one line to each open connection; while there is none, the message is lost.
  const send = (message: object) => {
    for (const socket of sockets) socket.write(`${JSON.stringify(message)}\n`);
  };
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
    readJsonLines<ComputerCall>(socket, (call) => {
      heard(call);
      const { type, id, method } = call;
      // What the shell answers on this line is recorded above but gets no reply.
      if (type === "rpc" && method !== "sleep") send({ type: "rpc-response", id, result: method });
    });
  }).listen(path);
  // The server goes on listening, so the link can connect again.
  const hangUp = () => {
    for (const socket of sockets) socket.destroy();
  };
  const stop = () => {
    // Closing the server just refuses new connections; those that are open have to be ended as
    // well.
    server.close();
    hangUp();
  };
  onTestFinished(stop);
  return { heard, send, hangUp, stop };
}

/** Two windows that hear what the daemon says, and a clock that leaves the sockets time. */
async function openShell(runDevice: RunDeviceProgram = async () => null) {
  // By default the program ends at once without a reason, which the link doesn't count as a
  // failure.
  const { host, shell, openWindow } = servingShell({ runDevice });
  const windows = [await openWindow(), await openWindow()] as const;
  const heard = windows.map(({ tovaneComputer }) => {
    const listener = vi.fn();
    tovaneComputer.onMessage(listener);
    return listener;
  });
  const pass = async (ms: number) => {
    // The clock is the twin's, but the sockets are real and need turns of the event loop. Small
    // steps with turns between them let a timer that a socket event has set fire within the same
    // pass; one big jump would miss it. 300 ms makes three steps.
    for (let left = ms; left > 0; left -= 100) {
      host.clock.advance(100);
      for (let turn = 0; turn < 5; turn++) await new Promise((resolve) => setImmediate(resolve));
    }
  };
  const home = shell.environment.variables.TOVANE_HOME as string;
  return { host, shell, home, page: windows[0], heard, pass };
}

test("carries calls to the daemon, and what that says to every window", async () => {
  const { shell, home, page, heard, pass } = await openShell();
  const { tovaneComputer, tovane, transport } = page;
  const hear = (message: object) =>
    vi.waitFor(() => {
      for (const listener of heard) expect(listener).toHaveBeenLastCalledWith(message);
    });
  // A page's call is refused at once while the line is down.
  tovaneComputer.send({ type: "rpc", id: "1", method: "early" });
  await hear({
    type: "rpc-response",
    id: "1",
    error: "Tovane background service is not connected",
  });

  // The shell's own call waits in the queue instead, and goes out on connecting. Its timeout runs
  // on the twin's clock, which has not moved yet.
  const waiting = shell.daemon.call("computer.setNotifyUsers", { userIds: [] });
  const daemon = startDaemon(home);
  shell.daemon.open();
  expect(await waiting).toBe("computer.setNotifyUsers");
  await hear({ type: "daemon-status", connected: true });

  // Without a method it is dropped, so it is missing from the calls listed below.
  transport.message("computer:send", { type: "rpc", id: "2" });
  tovaneComputer.send({ type: "rpc", id: "3", method: "fs.list", params: { dirPath: "~" } });
  await hear({ type: "rpc-response", id: "3", result: "fs.list" });
  // The queued call comes first, then joinSession, which the link sends on connecting, and then
  // the users again, as on every new connection.
  expect(daemon.heard.mock.calls.map(([{ method }]) => method)).toEqual([
    "computer.setNotifyUsers",
    "computer.joinSession",
    "computer.setNotifyUsers",
    "fs.list",
  ]);

  const metadata = { computerId: "c", computerLabel: "Laptop", spaces: [] };
  daemon.send({ type: "metadata-update", ...metadata });
  await hear({ type: "metadata-update", ...metadata });
  const snapshot = { type: "current-device-state", sequence: 1, generatedAt: 1, terminals: [] };
  daemon.send(snapshot);
  await hear(snapshot);
  // The metadata is kept without its type, the snapshot with it.
  expect(await tovane.daemon.getStatus()).toEqual({
    connected: true,
    metadata,
    bootstrapError: null,
    snapshot,
  });

  // The expectation is attached before the clock moves, or the rejection would come with nobody to
  // handle it.
  const late = expect(shell.daemon.call("sleep", {}, 300)).rejects.toThrow("RPC timeout: sleep");
  await pass(300);
  await late;

  // It lives on, and is there again at once.
  daemon.hangUp();
  await hear({ type: "daemon-status", connected: false });
  // The next attempt is due 200 ms after the close, so the line stays down until the clock moves.
  await pass(200);
  await hear({ type: "daemon-status", connected: true });
});

test("shows what the agent tells a user, and leads to it in their window", async () => {
  const { host, shell, home, heard, pass } = await openShell();
  showAgentNotifications(shell);
  const daemon = startDaemon(home);
  const timesNamed = () =>
    daemon.heard.mock.calls.filter(([{ method }]) => method === "computer.setNotifyUsers").length;
  shell.daemon.open();
  // Users are named once for each connection: one time now, two after the line has come back.
  await vi.waitFor(() => expect(timesNamed()).toBe(1));
  daemon.hangUp();
  await vi.waitFor(() => expect(shell.daemon.status.connected).toBe(false));
  await pass(200);
  await vi.waitFor(() => expect(timesNamed()).toBe(2));

  const [, bens] = shell.registry.getAll();
  // The second window belongs to ben and is minimized, so the click has to pick it over the first
  // and bring it forward.
  shell.getAccountsRegistry().attachUserToWindow(bens?.id ?? "", "ben");
  bens?.window.minimize();
  const notification = { userId: "ben", title: "Done", body: "Have a look", threadId: "t" };
  daemon.send({ type: "notify:push", ...notification });
  await vi.waitFor(() => expect(argumentsOf(host, "notify")).toHaveLength(1));
  const [shown] = argumentsOf(host, "notify")[0] as [Parameters<System["notify"]>[0]];
  expect(shown).toMatchObject({ title: "Done", body: "Have a look" });
  shown.onClick?.();
  expect(bens?.window.isFocused()).toBe(true);
  const sent = host.calls.find(({ args }) => args[0] === "browser:openFromOS");
  expect(sent).toMatchObject({
    target: bens?.window.page,
    args: ["browser:openFromOS", { url: "tovane-local://thread/t" }],
  });
  // These messages go to the link's own listeners and end there, before pages are told.
  for (const listener of heard)
    expect(listener).not.toHaveBeenCalledWith(expect.objectContaining({ type: "notify:push" }));

  // All windows are those of others.
  daemon.send({ type: "notify:push", ...notification, userId: "cleo" });
  await vi.waitFor(() => expect(argumentsOf(host, "notify")).toHaveLength(2));
  const [next] = argumentsOf(host, "notify")[1] as [Parameters<System["notify"]>[0]];
  next.onClick?.();
  // With no window of cleo's to be found, the click has opened a third.
  const cleos = shell.registry.getAll()[2];
  expect(shell.getAccountsRegistry().getUserForWindow(cleos?.id ?? "")).toBe("cleo");
});

test("the shell's own methods answer pages and the daemon", async () => {
  const { shell, home, page, heard } = await openShell();
  shell.daemon.localMethods.set("browser.add", ({ a, b }) => Number(a) + Number(b));
  // No daemon runs yet. Local methods are looked up before the socket is, so 1 + 2 is answered
  // with 3 all the same.
  page.tovaneComputer.send({ type: "rpc", id: "1", method: "browser.add", params: { a: 1, b: 2 } });
  await vi.waitFor(() => {
    expect(heard[0]).toHaveBeenCalledWith({ type: "rpc-response", id: "1", result: 3 });
  });

  const daemon = startDaemon(home);
  shell.daemon.open();
  await vi.waitFor(() => expect(shell.daemon.status.connected).toBe(true));
  daemon.send({ type: "rpc", id: "2", method: "browser.add", params: { a: 2, b: 2 } });
  // An unknown name is answered too, with an error, so the daemon doesn't wait in vain.
  daemon.send({ type: "rpc", id: "3", method: "browser.none" });
  const error = "Unknown local method: browser.none";
  await vi.waitFor(() => {
    expect(daemon.heard).toHaveBeenCalledWith({ type: "rpc-response", id: "2", result: 4 });
    expect(daemon.heard).toHaveBeenCalledWith({ type: "rpc-response", id: "3", error });
  });
});

test.each([
  { starter: "the program", ending: ["sleep 1000"] },
  { starter: "the system", ending: [] },
])("of a daemon that $starter has started, these shells end: $ending", async (given) => {
  const { shell, home, pass } = await openShell(() => {
    startDaemonWithShell();
    // Never settles, so the link regards the program it has started as still running.
    return new Promise(() => {});
  });
  const startDaemonWithShell = () => {
    const daemon = startDaemon(home);
    const state = { type: "current-device-state", terminals: [{ id: "a", name: "bash" }] };
    // Told again and again, since a snapshot sent before the link has connected would be lost.
    const tell = setInterval(() => daemon.send(state), 10);
    onTestFinished(() => clearInterval(tell));
  };
  // This daemon is there before the first attempt, so the link connects without starting a program
  // and no shell ends with it.
  if (given.starter === "the system") startDaemonWithShell();
  shell.daemon.open();
  await pass(3000);
  await vi.waitFor(() => expect(shell.daemon.status.snapshot).not.toBe(null));
  const call = vi.spyOn(shell.daemon, "call").mockResolvedValueOnce(["sleep 1000"]);
  expect(await shell.daemon.listEndingShells()).toEqual(given.ending);
  // The length is also the number of calls: one in the first case. In the second the list is empty
  // before the daemon is asked.
  expect(call).toHaveBeenCalledTimes(given.ending.length);
});

test("uses the program that the system has started, and has its entry repaired", async () => {
  const tasks: unknown[] = [];
  const { shell, home, pass } = await openShell(async (_, task) => {
    tasks.push(task);
    return "The entry can't be written.";
  });
  startDaemon(home);
  // The link looks just for the presence of this file to tell that the program is installed.
  writeFileSync(join(home, "daemon/start.sh"), "");
  shell.daemon.open();
  // Goes well past the 10 s after which the entry is repaired.
  await pass(30_000);
  expect(shell.daemon.status).toMatchObject({
    connected: true,
    bootstrapError: { message: "The entry can't be written." },
  });
  // A start passes no task and would show up here as undefined.
  expect(tasks).toEqual(["repair"]);
});

test.each([
  { isAwaited: false, first: 2 },
  { isAwaited: true, first: 0 },
])("starts the daemon after $first s, and again after longer and longer waits", async (given) => {
  const lines = printedLines();
  const starts: number[] = [];
  const { host, shell, home, heard, pass } = await openShell(async () => {
    starts.push(host.clock.now);
    return "No memory";
  });
  const begin = host.clock.now;
  shell.daemon.open({ isAwaited: given.isAwaited });
  await pass(100_000);
  // The first wait counts from opening the line, each later one from the start before it. The
  // program ends at once, so these gaps are the waits between restarts.
  const waits = starts.map((time, index) => time - (starts[index - 1] ?? begin));
  // The wait is 1 s after one failure and doubles with each further one: 16 s after five, then 32
  // s, which is capped at 30. With the first start at 2 s the eighth comes at about 93 s, and a
  // ninth would lie beyond the 100 s. Rounding hides the small delays of the sockets.
  expect(waits.map((ms) => Math.round(ms / 1000))).toEqual([
    given.first,
    ...[1, 2, 4, 8, 16, 30, 30],
  ]);
  expect(shell.daemon.status.bootstrapError).toMatchObject({ message: "No memory" });
  // Eight starts fail for the same reason, yet pages hear of it once and one line is printed,
  // since a repeated message is skipped.
  expect([heard[0]?.mock.calls.length, lines.length]).toEqual([1, 1]);

  startDaemon(home);
  // The longest wait is 30 s, so another attempt falls within this time; connecting clears the
  // error.
  await pass(30_000);
  expect(shell.daemon.status).toMatchObject({ connected: true, bootstrapError: null });
});
