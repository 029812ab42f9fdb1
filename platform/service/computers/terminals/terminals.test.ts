/*
 * Drives terminals end to end: pages talk over sockets to a test service, which reaches a Computer
 * in the same process through a ServiceLine. Requests go out on the page's "term" channel, and
 * what comes back is gathered in a tab as emulator text and other news, on which the tests wait.
 * Service, user, computer and line are shared variables, set anew before each test. A broken line
 * is played by a fault on the route by which the computer connects. The last test starts a second
 * service of its own, for a cloud computer.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Computer } from "#platform/computer/computer.ts";
import { ServiceLine } from "#platform/computer/lines/service-line.ts";
import { Screen } from "#platform/computer/shells/screen.ts";
import type { TerminalNews, TerminalRequest } from "#shared/types/terminal.ts";
import { computerScript } from "../../../../tests/helpers/programs.ts";
import type { TestService } from "../../contract.ts";
import { openTestPage } from "../../realtime/testing.ts";
import { sendAway, signInAsMember } from "../../spaces/testing.ts";
import { signIn, type TestUser } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService } from "../../testing.ts";
import { computersTokenFor, registerDevice } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let computerId: string;
let line: ServiceLine;

// Each step needs the one before: the device is registered for a signed-in user, and the line
// connects with the device's id and token. The wait for "open" lets a test ask for a shell at
// once.
beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
  const device = await registerDevice(service.url, anna);
  computerId = device.id;
  const home = mkdtempSync(join(tmpdir(), "shells-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  // A fixed environment keeps the shells alike on every machine. The prompt "$ " is what tests
  // wait for as the sign that a shell runs.
  const environment = { PATH: process.env.PATH ?? "", PS1: "$ ", SHELL: "/bin/sh" };
  line = new ServiceLine(new Computer({ home, stateFolder: home, environment }));
  const token = device.machineToken;
  line.connect({ url: service.url, computerId, token, isMachineToken: true });
  await vi.waitFor(() => expect(line.socketPhase).toBe("open"));
});
afterEach(() => {
  // The line closes while the service still runs. The returned promise makes the next test wait
  // until the service has closed.
  line.close();
  return service.close();
});

/** A page with one terminal tab: what its emulator was given since it was reset, and all other news. */
async function openTab(user = anna, url = service.url) {
  const page = await openTestPage(url, user);
  const tab = {
    text: "",
    news: [] as TerminalNews[],
    socket: page.socket,
    send: (request: TerminalRequest) => page.send({ ch: "term", ...request }),
    create: (options: object = {}) => {
      // Tabs share the id "a" unless told otherwise, so two tabs that call create show the same
      // shell. The given options win over these defaults.
      const spec = { id: "a", computerId, cwd: "/tmp", shell: "sh", openMode: "create" } as const;
      tab.send({ type: "terminal:create", ...spec, ...options });
    },
    // Goes to "a" whatever id was created; for another id a test has to use `send`.
    type: (data: string) => tab.send({ type: "terminal:input", sessionId: "a", data }),
    screen: () => {
      const screen = Screen.create({ cols: 80, rows: 24 });
      screen.write(tab.text, () => {});
      return screen.draw();
    },
  };
  // Output is appended, but a replay replaces the text, as it brings the whole screen. A chunk
  // sent both in a replay and after it would therefore stand twice in the text, which is how the
  // tests notice it.
  page.socket.on("message", (data) => {
    const { ch, ...news } = JSON.parse(String(data));
    if (ch !== "term") return;
    if (news.type === "terminal:output") tab.text += news.data;
    else if (news.type === "terminal:replay") tab.text = news.data.join("");
    else tab.news.push(news);
  });
  return tab;
}

test("after a broken line a page sees each line of its shell once, and what it typed meanwhile was done", async () => {
  const first = await openTab();
  first.create();
  first.type("i=0; while [ $i -lt 3000 ]; do i=$((i+1)); echo line $i; done\n");
  // The line is to break in the midst of the output, when some of the 3000 lines have been shown
  // and others are still to come.
  await vi.waitFor(() => expect(first.text).toContain("line 50\r\n"), 10_000);
  // Nobody knows whether it has arrived.
  const input = { type: "terminal:input", sessionId: "a", data: "echo on$((1))e\n" } as const;
  // The next page sends the same `from` and `count` again, so this input may arrive twice but must
  // run once. The shell echoes what is typed as "on$((1))e" and prints "on1e" only when it runs
  // it, so counting "on1e" counts the runs.
  first.send({ ...input, from: "tab", count: 1 });
  first.socket.terminate();

  const second = await openTab();
  second.send({ ...input, from: "tab", count: 1 });
  second.type("echo typed $((40 + 2))\n");
  // Asking twice must not show the screen twice: of one page's attempts, TerminalSession.join lets
  // only the newest count.
  second.create();
  second.create();
  await vi.waitFor(() => expect(second.text).toContain("typed 42\r\n"), 10_000);
  const lines = (await second.screen()).match(/line \d+/g);
  expect(lines).toEqual(Array.from({ length: 3000 }, (_, index) => `line ${index + 1}`));
  expect((await second.screen()).match(/on1e/g)).toHaveLength(1);
  expect(second.news).toContainEqual({ type: "terminal:typed", sessionId: "a", count: 1 });
});

test("a shell belongs to its computer: it outlives pages and lines, and its end is told to all who show it", async () => {
  const rows = () => service.select("SELECT computer_id, cwd FROM terminal_sessions");
  const first = await openTab();
  // The size is sent ahead of the shell, which must start with it. `stty size` prints rows first,
  // so 100 columns and 30 rows read "30 100".
  first.send({ type: "terminal:resize", sessionId: "a", cols: 100, rows: 30 });
  first.create({ shell: "no-such-shell" });
  // A is set in this one shell only. When "still 7" appears later, it is the same shell and not a
  // new one.
  first.type("stty size; A=7\n");
  await vi.waitFor(() => expect(first.text).toContain("30 100\r\n"));
  expect(rows()).toEqual([{ computer_id: computerId, cwd: "/tmp" }]);
  first.send({ type: "terminal:detach", sessionId: "a" });

  const second = await openTab();
  second.send({ type: "terminal:attach", sessionId: "a" });
  await vi.waitFor(() => expect(second.text).toContain("30 100\r\n"));
  // While the route answers 503 the computer can't come back, so what follows happens surely
  // without a line. Setting `times` to 0 further down lets it connect again.
  await ask(service.url, "POST /dev/faults", { method: "GET", path: "/ws/computer", status: 503 });
  await vi.waitFor(() => expect(line.socketPhase).toBe("connecting"));
  // Typed while no line is open: it has to wait and be done on the next connection.
  second.type("echo still $A\n");
  const early = await openTab();
  early.create();
  await ask(service.url, "POST /dev/faults", { method: "GET", path: "/ws/computer", times: 0 });
  for (const tab of [second, early])
    await vi.waitFor(() => expect(tab.text).toContain("still 7\r\n"), 10_000);

  // The first page has detached, so it hears nothing of this until it asks again and gets the
  // screen.
  expect(first.text).not.toContain("still");
  first.create();
  await vi.waitFor(() => expect(first.text).toContain("still 7\r\n"));
  second.type("exit 3\n");
  const exit = { type: "terminal:exit", sessionId: "a", exitCode: 3 };
  for (const tab of [first, second]) await vi.waitFor(() => expect(tab.news).toContainEqual(exit));
  expect(rows()).toEqual([]);

  // A page that was away asks for what has ended.
  const late = await openTab();
  late.create();
  // The whole news must be the exit alone: the code 3 is still known, and no lifecycle phase shows
  // that a new shell was started under the old id.
  await vi.waitFor(() => expect(late.news).toEqual([exit]));
});

test("a shell ends with its row, which a page can delete while it has no line", async () => {
  const tab = await openTab();
  const id = crypto.randomUUID();
  tab.create({ id });
  await vi.waitFor(() => expect(tab.text).toContain("$ "));
  await anna.upload([{ table: "terminal_sessions", op: "DELETE", id }]);
  // The exit code is left open here; only the end itself counts.
  const exit = expect.objectContaining({ type: "terminal:exit", sessionId: id });
  await vi.waitFor(() => expect(tab.news).toContainEqual(exit));
});

test("a terminal that can't open says why in one sentence", async () => {
  const ben = await signIn(service.url, "ben");
  const [tab, stranger] = [await openTab(), await openTab(ben)];
  tab.create();
  await vi.waitFor(() => expect(tab.text).toContain("$ "));
  // Waits for the first error about this session, so each case below needs an id of its own within
  // its tab.
  const errorOf = async (asking: typeof tab, sessionId: string) => {
    const error = () => asking.news.find((news) => news.sessionId === sessionId && "error" in news);
    await vi.waitFor(() => expect(error()).toBeDefined());
    return (error() as { error: string }).error;
  };
  // Ben is in another space and names the id of a terminal that runs in Anna's. With the unused id
  // "b" it is the computer that is refused instead.
  stranger.create();
  stranger.type("echo stolen\n");
  expect(await errorOf(stranger, "a")).toBe("There is no such terminal in this space.");
  stranger.create({ id: "b" });
  expect(await errorOf(stranger, "b")).toBe("There is no such computer in this space.");
  tab.create({ id: "c", cwd: "/nowhere" });
  expect(await errorOf(tab, "c")).toBe('There is no folder "/nowhere".');
  tab.send({ type: "terminal:attach", sessionId: "d" });
  expect(await errorOf(tab, "d")).toBe("There is no such terminal in this space.");
  line.close();
  // The service has to have noticed the closed line before the next request, or that could still
  // be met as if the computer were there.
  await vi.waitFor(() => {
    expect(service.select("SELECT connection_state FROM computers")).toEqual([
      { connection_state: "offline" },
    ]);
  });
  tab.create({ id: "e" });
  expect(await errorOf(tab, "e")).toBe("The computer is offline.");
  expect(tab.text).not.toContain("stolen");
});

test("a shell ends when its opener loses the space, and at the latest when its computer comes back", async () => {
  const { spaceId } = anna;
  const ben = await signInAsMember(service, anna, "ben");
  const call = (method: string, { token } = anna, params = {}) => {
    const path = `/spaces/${spaceId}/computers/${computerId}/rpc`;
    return ask(service.url, `POST ${path}`, { method, params }, token);
  };
  // Sorted, so the order in which shells started doesn't matter; expectRunning must be given its
  // ids in alphabetical order.
  const running = async () =>
    (await call("terminal.list")).body.result.map(({ id }: { id: string }) => id).sort();
  const [annas, bens] = [await openTab(), await openTab(ben)];
  annas.create({ id: "anna's" });
  bens.create({ id: "ben's" });
  // Opened by a call and shown on no page, yet it must end with Ben's membership just like the one
  // in his tab.
  await call("terminal.spawn", ben, { sessionId: "called" });
  const expectRunning = (...ids: string[]) =>
    vi.waitFor(async () => expect(await running()).toEqual(ids), 10_000);
  await expectRunning("anna's", "ben's", "called");
  // Not awaited yet, as it must be under way when Ben is sent away. A rejection becomes "ended";
  // if the command ran its 60 seconds, the test would time out at 30.
  const waiting = call("process.exec", ben, { cmd: "sleep 60" }).catch(() => "ended");

  await sendAway(service, anna, ben);
  expect(await waiting).toBe("ended");
  await expectRunning("anna's");

  await signInAsMember(service, anna, "ben");
  await call("terminal.spawn", ben, { sessionId: "called" });
  await ask(service.url, "POST /dev/faults", { method: "GET", path: "/ws/computer", status: 503 });
  await vi.waitFor(() => expect(line.socketPhase).toBe("connecting"));
  // The computer can't be told to end the shell now. OpenedShells keeps the row until a kill is
  // answered, and tries again from `follow` when the computer connects.
  await sendAway(service, anna, ben);
  await ask(service.url, "POST /dev/faults", { method: "GET", path: "/ws/computer", times: 0 });
  await vi.waitFor(() => expect(line.socketPhase).toBe("open"), 10_000);
  await expectRunning("anna's");

  const [membership] = service.select("SELECT id FROM computer_space_memberships");
  service.writeRow("computer_space_memberships", String(membership?.id), null);
  // 129 is `hungUp`, told to pages when the computer leaves the space.
  const exit = { type: "terminal:exit", sessionId: "anna's", exitCode: 129 };
  await vi.waitFor(() => expect(annas.news).toContainEqual(exit));
}, 30_000);

test("the token of another computer opens no shell of a device, and types into none", async () => {
  const annas = await openTab();
  annas.create();
  await vi.waitFor(() => expect(annas.text).toContain("$ "));
  const office = await openTab({ ...anna, token: await computersTokenFor(service.url, anna) });
  office.type("echo $((40 + 2))\n");
  office.create();
  office.create({ id: "b" });
  office.send({ type: "terminal:attach", sessionId: "a" });
  const error = "This is for people, not for computers.";
  // Three errors for four requests: the two creates and the attach are answered, the typing is
  // not.
  await vi.waitFor(() => expect(office.news).toHaveLength(3));
  expect(office.news).toEqual(
    ["a", "b", "a"].map((sessionId) => ({ type: "terminal:error", sessionId, error })),
  );
  // Anna's 55 comes after whatever the other page might have typed, so once it is there, a missing
  // 42 shows that nothing got through.
  annas.type("echo $((50 + 5))\n");
  await vi.waitFor(() => expect(annas.text).toContain("55\r\n"));
  expect(annas.text).not.toContain("42");
});

test("the token of another computer neither unlinks a device nor ends its shells", async () => {
  const annas = await openTab();
  const id = randomUUID();
  annas.create({ id });
  await vi.waitFor(() => expect(annas.text).toContain("$ "));
  const token = await computersTokenFor(service.url, anna);
  // The order matters: `before[1]` below is taken as the membership, between the computer's row
  // and the terminal's.
  const ofDevice = [
    "computers WHERE id = ?",
    "computer_space_memberships WHERE computer_id = ?",
    "terminal_sessions WHERE computer_id = ?",
  ];
  const rows = () =>
    ofDevice.flatMap((table) => service.select(`SELECT * FROM ${table}`, [computerId]));
  const before = rows();
  const path = `/spaces/${anna.spaceId}/computers`;
  // Puts the path in at the first blank: "DELETE terminals/x" becomes "DELETE
  // /spaces/…/computers/terminals/x".
  const askFor = (route: string) => ask(service.url, route.replace(" ", ` ${path}/`), {}, token);
  const routes = [`POST ${computerId}/unlink`, `DELETE terminals/${id}`];
  for (const route of routes) expect((await askFor(route)).status).toBe(403);
  const ops = [
    { table: "computers", op: "PATCH", id: computerId, data: { workspace_path: "/" } },
    { table: "computer_space_memberships", op: "DELETE", id: before[1]?.id },
    { table: "terminal_sessions", op: "DELETE", id },
  ];
  const { body } = await ask(service.url, "POST /sync", { ops }, token);
  expect([body.errors.length, rows()]).toEqual([3, before]);

  // With the row gone, the same request is made once more. Its status is left open; what counts is
  // that the shell still answers with 55.
  service.writeRow("terminal_sessions", id, null);
  await askFor(`DELETE terminals/${id}`);
  annas.send({ type: "terminal:input", sessionId: id, data: "echo $((50 + 5))\n" });
  await vi.waitFor(() => expect(annas.text).toContain("55\r\n"));
});

test("a stopped cloud computer wakes for a terminal, whose shells end with it", async () => {
  const cloud = await startTestService({ computerScript: await computerScript() });
  onTestFinished(() => cloud.close());
  const ben = await signIn(cloud.url, "ben");
  const path = `/spaces/${ben.spaceId}/computers`;
  const post = (route: string, body = {}) =>
    ask(cloud.url, `POST ${path}/${route}`, body, ben.token);
  const { computerId: id } = (await post("create", { type: "vorn-sandbox" })).body;
  expect((await post(`${id}/stop`)).status).toBe(200);

  const tab = await openTab(ben, cloud.url);
  tab.create({ computerId: id, cwd: "" });
  tab.type("echo $((40 + 2))\n");
  await vi.waitFor(() => expect(tab.text).toContain("42\r\n"), 30_000);
  // News without a phase gives false, so an error or exit among them would fail the comparison
  // too.
  const phases = tab.news.map((news) => "phase" in news && news.phase);
  expect(phases).toEqual(["waking_sandbox", "starting_terminal", "connected"]);
  await post(`${id}/stop`);
  const exit = { type: "terminal:exit", exitCode: 129 };
  await vi.waitFor(() => expect(tab.news.at(-1)).toMatchObject({ ...exit, sessionId: "a" }));

  // The stop has ended the first shell, so a new id is used, and the computer has to wake once
  // more.
  tab.create({ id: "b", computerId: id, cwd: "" });
  await vi.waitFor(() => expect(tab.news.at(-1)).toMatchObject({ phase: "connected" }), 30_000);
  const [membership] = cloud.select(
    "SELECT id FROM computer_space_memberships WHERE computer_id = ?",
    [id],
  );
  cloud.writeRow("computer_space_memberships", String(membership?.id), null);
  await vi.waitFor(() => expect(tab.news.at(-1)).toMatchObject({ ...exit, sessionId: "b" }));
}, 60_000);
