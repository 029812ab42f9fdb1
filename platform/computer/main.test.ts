import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, type TestContext, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { isServed } from "#shared/device/is-served.ts";
import { readJsonLines } from "#shared/device/json-lines.ts";
import {
  type ComputerHello,
  type ComputerReport,
  computerPath,
  computerRefused,
  findBrowserMethod,
  maxPiecesAhead,
  pieceBytes,
} from "#shared/types/computer-line.ts";
import { noBrowserRuns } from "#shared/types/failure-codes.ts";
import { computerScript } from "../../tests/helpers/programs.ts";

// Several programs start at once, which takes its time on a busy machine.
vi.setConfig({ testTimeout: 60_000 });
afterAll(() => vi.resetConfig());

type Message = { type: string } & Record<string, unknown>;

/** One end of a line: what came over it, and answers to calls. */
class Line {
  readonly received: Message[] = [];
  private readonly arrivals = new EventEmitter();
  private count = 0;

  /** What this end says when it is called. */
  answer?: (method: string, params: Record<string, unknown>) => unknown;

  constructor(private readonly write: (message: object) => void) {}

  call(method: string, params: object = {}): Promise<Message> {
    const id = `call-${++this.count}`;
    this.write({ type: "rpc", id, method, params });
    return this.next("rpc-response", { id });
  }

  send(message: object) {
    this.write(message);
  }

  receive(message: Message) {
    const { id, method, params, type } = message;
    if (type === "rpc" && this.answer) {
      const result = this.answer(String(method), params as Record<string, unknown>);
      return this.write({ type: "rpc-response", id, result });
    }
    this.received.push(message);
    this.arrivals.emit("message");
  }

  async next(type: string, members: object = {}): Promise<Message> {
    const isMeant = (message: Message) =>
      Object.entries({ type, ...members }).every(([name, value]) => message[name] === value);
    while (!this.received.some(isMeant)) await once(this.arrivals, "message");
    return this.received.splice(this.received.findIndex(isMeant), 1)[0] as Message;
  }
}

/** A folder, a service that waits for the program, and ways to start and reach that. */
async function begin({ expect, onTestFinished }: TestContext) {
  const script = await computerScript();
  const folder = mkdtempSync(join(tmpdir(), "computer-"));
  const service = new WebSocketServer({ port: 0, path: computerPath });
  await once(service, "listening");
  const { port } = service.address() as AddressInfo;
  const children = new Set<ChildProcess>();
  onTestFinished(() => {
    for (const child of children) child.kill("SIGKILL");
    for (const client of service.clients) client.terminate();
    service.close();
    rmSync(folder, { recursive: true, force: true });
  });

  return {
    script,
    folder,
    port,
    url: `ws://127.0.0.1:${port}`,
    children,
    start(...args: string[]): ChildProcess {
      const env = { ...process.env, COMPUTER_TOKEN: "secret" };
      const child = spawn(process.execPath, [script, ...args], {
        env,
        stdio: ["ignore", "inherit", "inherit", "ipc"],
      });
      children.add(child);
      return child;
    },

    /** Waits for the program as the service does, and welcomes it. */
    async serviceLine(): Promise<{ line: Line; socket: WebSocket; hello: ComputerHello }> {
      const [socket] = (await once(service, "connection")) as [WebSocket];
      const line = new Line((message) => socket.send(JSON.stringify(message)));
      socket.on("message", (data) => line.receive(JSON.parse(String(data))));
      const hello = (await line.next("hello")) as unknown as ComputerHello;
      line.send({ type: "welcome" });
      return { line, socket, hello };
    },

    /** Connects as the desktop program does. */
    async deviceLine(): Promise<{ line: Line; socket: Socket }> {
      const path = join(folder, "daemon/daemon.sock");
      await expect.poll(() => existsSync(path), { timeout: 15_000 }).toBe(true);
      const socket = connect(path);
      const line = new Line((message) => socket.write(`${JSON.stringify(message)}\n`));
      readJsonLines<Message>(socket, (message) => line.receive(message));
      return { line, socket };
    },

    /** Has a command write down which process it is. */
    note: (name: string) => `echo $$ > ${folder}/${name}; exec sleep 60`,

    /** Whether each of these commands still runs; null before it does. */
    living: (...names: string[]) =>
      names.map((name) => {
        const file = join(folder, name);
        const pid = existsSync(file) && readFileSync(file, "utf8").trim();
        if (!pid) return null;
        const stat = existsSync(`/proc/${pid}/stat`) && readFileSync(`/proc/${pid}/stat`, "utf8");
        return Boolean(stat) && !String(stat).includes(") Z");
      }),
  };
}

test.concurrent("a computer of the agent serves its folder, and comes back when the line breaks", async (context) => {
  const { expect } = context;
  const { folder, url, start, serviceLine } = await begin(context);
  start("--service", url.replace("ws", "http"), "--computer", "office", "--home", folder);
  const { line, socket, hello } = await serviceLine();
  expect(hello).toMatchObject({
    token: "secret",
    computerId: "office",
    report: { workspace_path: folder },
  });
  const { result } = await line.call("process.exec", { cmd: 'echo "$HOME $COMPUTER_TOKEN"; pwd' });
  expect(result).toEqual({ stdout: `${folder} \n${folder}\n`, stderr: "", exitCode: 0 });

  // Nobody waits for the answer any more, so the command ends.
  const cmd = "trap 'touch ended; exit' TERM; touch begun; while :; do sleep 0.05; done";
  const running = line.call("process.exec", { cmd });
  await expect.poll(() => existsSync(join(folder, "begun"))).toBe(true);
  socket.terminate();
  running.catch(() => {});
  const next = await serviceLine();
  await expect.poll(() => existsSync(join(folder, "ended")), { timeout: 10_000 }).toBe(true);
  expect(await next.line.call("terminal.list")).toMatchObject({ result: [] });
});

test.concurrent("a file goes to the service no faster than that passes it on", async (context) => {
  const { expect } = context;
  const { folder, url, start, serviceLine } = await begin(context);
  const content = Buffer.from(Array.from({ length: 20 * pieceBytes + 5 }, (_, at) => at % 251));
  writeFileSync(join(folder, "film"), content);
  start("--service", url, "--computer", "office", "--home", folder);
  const { line } = await serviceLine();
  const answer = line.call("fs.read", { filePath: "film" });
  let text = "";
  for (let count = 1; count <= 21; count++) {
    text += (await line.next("rpc-part")).data;
    const waiting = line.received.filter(({ type }) => type === "rpc-part").length;
    expect(waiting).toBeLessThan(maxPiecesAhead);
    line.send({ type: "rpc-taken", id: "call-1", count });
  }
  expect(await answer).toMatchObject({ result: {} });
  expect(Buffer.from(text, "base64").equals(content)).toBe(true);

  const stopped = line.call("fs.read", { filePath: "film" });
  await line.next("rpc-part", { id: "call-2" });
  line.send({ type: "rpc-cancel", id: "call-2" });
  expect(await stopped).toMatchObject({ error: expect.any(String) });
});

test.concurrent("a cloud computer keeps its desktop program running, until that has died three times", async (context) => {
  const { expect } = context;
  const { folder, port, start, serviceLine } = await begin(context);
  const app = join(folder, "app.mjs");
  const connecting = `connect(process.env.TOVANE_HOME + "/daemon/daemon.sock").resume()`;
  // With a port for debugging, other users of the machine would reach it too.
  const isPrivate = "!process.env.ELECTRON_DEBUG_PORT";
  writeFileSync(app, `import { connect } from "node:net"; if (${isPrivate}) ${connecting}`);
  const args = ["--service", `http://127.0.0.1:${port}`, "--computer", "c", "--home", folder];
  const program = start(...args, "--app", app);
  const { line, hello } = await serviceLine();
  expect(hello.report.app_lifecycle_state).toBe("closed");
  const next = async () => {
    const { report } = await line.next("report");
    return (report as ComputerReport).app_lifecycle_state;
  };
  const pids = () => {
    const found = spawnSync("pgrep", ["-f", `^${process.execPath} ${app}`], { encoding: "utf8" });
    return found.stdout.split("\n").filter(Boolean).map(Number);
  };

  void line.call("app-lifecycle.open");
  for (let deaths = 0; deaths < 3; deaths++) {
    expect([await next(), await next()]).toEqual(["starting", "open"]);
    process.kill(pids()[0] as number, "SIGKILL");
  }
  expect(await next()).toBe("crash-looping");
  void line.call("app-lifecycle.open");
  expect([await next(), await next()]).toEqual(["starting", "open"]);
  void line.call("app-lifecycle.close");
  expect(await next()).toBe("closed");
  await expect.poll(pids).toEqual([]);
  program.kill();
});

test.concurrent("a device goes online with the credentials that it was given, until they are revoked", async (context) => {
  const { expect } = context;
  const { folder, url, start, serviceLine, deviceLine } = await begin(context);
  const first = start("--device", "--home", folder, "--app-version", "1.2");
  const device = await deviceLine();
  expect(await device.line.call("computer.getServerLinkState")).toMatchObject({
    result: { hasMachineToken: false, usable: false, socketPhase: "closed" },
  });
  expect(await device.line.call("computer.getMetadata")).toMatchObject({ result: null });
  const credentials = { url, computerId: "c1", token: "machine", machineToken: "machine" };
  let online = serviceLine();
  await device.line.call("computer.setServerCredentials", credentials);
  expect((await online).hello).toMatchObject({
    token: "machine",
    computerId: "c1",
    report: { current_app_version: "1.2" },
  });
  await device.line.next("server-link-status", { phase: "authenticated" });
  const metadata = { computerId: "c1", computerLabel: "Desk", spaces: [{ id: "s", name: "Home" }] };
  (await online).line.send({ type: "metadata-update", ...metadata });
  await device.line.next("metadata-update", { computerLabel: "Desk" });
  // Once it has left its last space, the service knows no name for it.
  (await online).line.send({
    type: "metadata-update",
    computerId: "c1",
    computerLabel: "",
    spaces: [],
  });
  expect(await device.line.next("metadata-update")).toMatchObject({
    computerLabel: "Desk",
    spaces: [],
  });
  (await online).line.send({ type: "metadata-update", ...metadata });
  expect(await device.line.next("metadata-update")).toMatchObject(metadata);
  expect(statSync(join(folder, "daemon/machine-token")).mode & 0o777).toBe(0o600);
  expect(statSync(join(folder, "daemon/daemon.sock")).mode & 0o777).toBe(0o600);
  expect(statSync(join(folder, "daemon")).mode & 0o777).toBe(0o700);

  // Another one leaves the device to the first.
  expect((await once(start("--device", "--home", folder), "exit"))[0]).toBe(0);

  // By now it needs nobody to go online.
  first.kill("SIGKILL");
  await once(first, "exit");
  online = serviceLine();
  start("--device", "--home", folder);
  const { line, socket } = await online;
  const again = await deviceLine();
  expect(await again.line.next("metadata-update")).toMatchObject(metadata);
  const token = again.line.call("computer.getSyncToken");
  const request = await line.next("rpc", { method: "computer.createApiToken" });
  line.send({ type: "rpc-response", id: request.id, result: { token: "api" } });
  expect(await token).toMatchObject({ result: { success: true, token: "api" } });

  // A page that has only its user's token changes nothing, unless the service refuses the stored one.
  const userCredentials = { url, computerId: "c1", token: "user" };
  await again.line.call("computer.setServerCredentials", userCredentials);
  online = serviceLine();
  socket.close(computerRefused.token);
  expect((await online).hello.token).toBe("machine");
  await again.line.next("server-auth-failed");
  online = serviceLine();
  await again.line.call("computer.setServerCredentials", userCredentials);
  expect((await online).hello.token).toBe("user");
  online = serviceLine();
  await again.line.call("computer.setServerCredentials", { ...credentials, machineToken: "new" });
  const last = await online;

  // Without the service it is told later: a page that knows nothing of it has brought the device online again.
  last.socket.terminate();
  await again.line.next("server-link-status", { phase: "disconnected" });
  await again.line.call("computer.revokeMachineToken");
  expect(existsSync(join(folder, "daemon/machine-token"))).toBe(false);
  online = serviceLine();
  void again.line.call("computer.setServerCredentials", { ...credentials, machineToken: "next" });
  const late = await online;
  const closed = once(late.socket, "close");
  const revoking = await late.line.next("rpc", { method: "computer.revokeMachineTokens" });
  late.line.send({ type: "rpc-response", id: revoking.id, result: { success: true } });
  await closed;
  expect(existsSync(join(folder, "daemon/machine-token"))).toBe(false);
  online = serviceLine();
  await again.line.call("computer.setServerCredentials", userCredentials);
  expect((await online).hello.token).toBe("user");
  await again.line.next("server-link-status", { phase: "authenticated" });
  expect(await again.line.call("computer.getServerLinkState")).toMatchObject({
    result: { hasMachineToken: false, usable: true },
  });
});

test.concurrent("a device hands calls for web pages to the program that has them, and tells the service what is open", async (context) => {
  const { expect } = context;
  const { folder, url, start, serviceLine, deviceLine } = await begin(context);
  start("--device", "--home", folder);
  const programs: Awaited<ReturnType<typeof deviceLine>>[] = [];
  for (const tabIds of [["a"], ["b", "c"]]) {
    const { line, socket } = await deviceLine();
    await line.call("computer.getMetadata");
    const browserWindowId = `window of ${tabIds}`;
    const tabs = tabIds.map((browserTabId) => ({ browserTabId, browserWindowId, sessionId: "s" }));
    line.answer = (method, { browserTabId, spaceId }) => {
      if (method === "browser.engine.lifecycle.list") return { ok: true, value: tabs };
      if (method === "app.updateState") return { status: "idle" };
      if (method !== findBrowserMethod) return `${method} of ${tabIds}`;
      if (tabIds.includes(String(browserTabId))) return "tab";
      return spaceId === `space of ${tabIds}` ? "space" : null;
    };
    programs.push({ line, socket });
  }
  // It only waits until the device is free.
  await deviceLine();
  const credentials = { url, computerId: "c1", token: "machine", machineToken: "machine" };
  const online = serviceLine();
  void programs[0]?.line.call("computer.setServerCredentials", credentials);
  const { line } = await online;
  const open = (...tabIds: string[]) => ({ sessions: [{ id: "s", tabIds }] });
  expect(await line.next("browser-tabs")).toMatchObject(open("a", "b", "c"));
  expect(await line.next("app-update")).toMatchObject({ state: { status: "idle" } });
  expect(await line.call("app.checkForUpdates")).toMatchObject({
    result: "app.checkForUpdates of a",
  });
  const windowOf = (...tabIds: string[]) => ({
    browserWindowId: `window of ${tabIds}`,
    tabs: tabIds.map((browserTabId) => ({ browserTabId })),
  });
  const isTold = async () => {
    const state = await programs[0]?.line.next("current-device-state");
    return Object(state).browser.windows;
  };
  await expect.poll(isTold).toEqual([windowOf("a"), windowOf("b", "c")]);

  const click = (params: object) => line.call("browser.engine.page.click", params);
  const clicked = (tabIds: string) => ({ result: `browser.engine.page.click of ${tabIds}` });
  expect(await click({ browserTabId: "a", spaceId: "space of b,c" })).toMatchObject(clicked("a"));
  expect(await click({ spaceId: "space of b,c" })).toMatchObject(clicked("b,c"));
  expect(await click({ spaceId: "x" })).toMatchObject({ error: noBrowserRuns });

  programs[1]?.socket.destroy();
  expect(await line.next("browser-tabs")).toMatchObject(open("a"));
  void line.call("computer.reconcileState");
  expect(await line.next("browser-tabs")).toMatchObject(open("a"));
});

test.concurrent("a computer waits with its restart for whoever looks in from elsewhere", async (context) => {
  const { expect } = context;
  const { folder, url, start, serviceLine } = await begin(context);
  start("--service", url.replace("ws", "http"), "--computer", "office", "--home", folder);
  const { line } = await serviceLine();
  let reason: string | null = "Somebody looks at its screen.";
  line.answer = (method) => (method === "computer.findViewer" ? { reason } : null);
  const ask = async () => (await line.call("daemon.canRestartNow")).result;
  expect(await ask()).toEqual({ ok: false, reason });
  reason = null;
  expect(await ask()).toEqual({ ok: true });
});

test
  .runIf(process.platform === "linux")
  .concurrent("a computer waits with its restart for what runs in a terminal", async (context) => {
    const { expect } = context;
    const { folder, url, start, serviceLine } = await begin(context);
    start("--service", url.replace("ws", "http"), "--computer", "office", "--home", folder);
    const { line } = await serviceLine();
    line.answer = () => ({ reason: null });
    const canRestart = async () => Object((await line.call("daemon.canRestartNow")).result).ok;
    const cases = [
      // what is typed into the shell, and whether that lets it restart
      ["true", true],
      ["sleep 60", false],
      ["(sleep 60 &)", false],
      ["sleep 60 & kill -STOP $!", false],
    ] as const;
    for (const [typed, isFree] of cases) {
      const sessionId = typed;
      await line.call("terminal.spawn", { sessionId, shell: "/bin/sh" });
      await line.call("terminal.input", { sessionId, data: `${typed}\n` });
      await expect.poll(canRestart).toBe(isFree);
      await line.call("terminal.kill", { sessionId });
      await expect.poll(canRestart).toBe(true);
    }
    await line.call("terminal.spawn", { command: "read answer", shell: "/bin/sh" });
    expect(await canRestart()).toBe(false);
  });

test.concurrent("a computer whose starter has ended meanwhile does not begin", async (context) => {
  const { expect } = context;
  const { folder, start } = await begin(context);
  const child = start("--device", "--home", folder);
  child.disconnect();
  await once(child, "exit", { signal: AbortSignal.timeout(15_000) });
  expect([child.exitCode, existsSync(join(folder, "daemon"))]).toEqual([0, false]);
});

test.concurrent("a device is free for the next program while the last one still waits for a silent disk", async (context) => {
  const { expect } = context;
  const { script, folder, children, start, deviceLine } = await begin(context);
  const [pipe, asking] = [join(folder, "pipe"), join(folder, "asking.cjs")];
  spawnSync("mkfifo", [pipe]);
  writeFileSync(asking, `require("node:fs").open(${JSON.stringify(pipe)}, () => {})`);
  const args = ["--require", asking, script, "--device", "--home", folder];
  const first = spawn(process.execPath, args, { stdio: ["ignore", "inherit", "inherit", "ipc"] });
  children.add(first);
  await deviceLine();
  first.kill();
  const isFree = async () => !(await isServed(join(folder, "daemon/daemon.sock")));
  await expect.poll(isFree, { timeout: 10_000 }).toBe(true);
  start("--device", "--home", folder);
  await expect.poll(isFree, { timeout: 10_000 }).toBe(false);
  const { line } = await deviceLine();
  expect(await line.call("terminal.list")).toMatchObject({ result: [] });
  expect([first.exitCode, first.signalCode]).toEqual([null, null]);
});

test.concurrent("nothing of a computer outlives its starter, however that ends", async (context) => {
  const { expect } = context;
  const { script, folder, children, deviceLine, note, living } = await begin(context);
  const args = [script, "--device", "--home", folder];
  const program = `require("node:child_process").spawn(process.execPath, ${JSON.stringify(args)}, { stdio: ["ignore", "inherit", "inherit", "ipc"] })`;
  const starter = spawn(process.execPath, ["-e", program], { stdio: "inherit" });
  children.add(starter);
  const { line } = await deviceLine();
  void line.call("process.exec", { cmd: note("command") }).catch(() => {});
  // The last one does not mind that its terminal ends, and holds those of the others open.
  const inputs = { one: `sh -c '${note("one")}'`, two: `trap '' HUP; ${note("two")}` };
  for (const [sessionId, data] of Object.entries(inputs)) {
    await line.call("terminal.spawn", { sessionId, shell: "/bin/sh" });
    await line.call("terminal.input", { sessionId, data: `${data}\n` });
  }
  const all = () => living("command", "one", "two");
  await expect.poll(all, { timeout: 10_000 }).toEqual([true, true, true]);
  starter.kill("SIGKILL");
  await expect.poll(all, { timeout: 10_000 }).toEqual([false, false, false]);
});

test
  .runIf(process.platform === "linux")
  .concurrent(
    "what a command leaves behind on a computer of the agent ends with that",
    async (context) => {
      const { expect } = context;
      const { folder, url, start, serviceLine, note, living } = await begin(context);
      const computer = start("--service", url, "--computer", "office", "--home", folder);
      const { line } = await serviceLine();
      const cmd = `setsid nohup sh -c '${note("server")}' > /dev/null 2>&1 &`;
      expect(await line.call("process.exec", { cmd })).toMatchObject({ result: { exitCode: 0 } });
      await expect.poll(() => living("server")).toEqual([true]);
      computer.kill("SIGKILL");
      await expect.poll(() => living("server"), { timeout: 10_000 }).toEqual([false]);
    },
  );
