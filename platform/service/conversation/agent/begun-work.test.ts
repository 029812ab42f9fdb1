/*
 * Runs real commands in real shells and checks which of them a Stop ends. Each command keeps
 * writing to a log file of its own, so whether it still runs is read from the growth of that file.
 * Time is real here, hence the pauses, the polling and the long limits. Most tests share one user
 * and one folder, so a command left running by one test goes on during the next and names must not
 * be used twice. The last test has a user of its own, because it closes the service.
 */
import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { Places } from "#platform/computer/places.ts";
import { KeptScreens } from "#platform/computer/shells/kept-screens.ts";
import { Shells } from "#platform/computer/shells/shells.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { computerScript, postgresScript } from "../../../../tests/helpers/programs.ts";
import { openTestDisk, registerDevice } from "../../computers/testing.ts";
import { startTestService } from "../../testing.ts";
import { UserRequests } from "../../user-requests.ts";
import { TestThread } from "../testing.ts";
import { ToolUser } from "./tools/testing.ts";

let anna: ToolUser;
beforeAll(async () => {
  const programs = {
    computerScript: await computerScript(),
    postgresScript: await postgresScript(),
  };
  anna = await ToolUser.start(programs);
}, 60_000);
afterAll(() => anna.close());

const file = (name: string) => join(anna.folder, `${name}.log`);

/** A command that goes on until somebody ends it. */
const writes = (name: string) =>
  `${process.execPath} -e 'const f = fs.openSync("${file(name)}", "w"); setInterval(() => fs.writeSync(f, "x"), 100)'`;

/** Which of these still run. */
async function growing(names: string[]) {
  // A missing file has no size. It counts as 0 before the pause, so a file that appears during it
  // is growing, and one missing after it is not, because NaN is greater than nothing.
  const sizes = () => names.map((name) => statSync(file(name), { throwIfNoEntry: false })?.size);
  const before = sizes();
  // At one byte every 100 ms, a running command adds about five in this time.
  await pause(500);
  const after = sizes();
  return names.filter((_, index) => Number(after[index]) > Number(before[index] ?? 0));
}

/** What the model was sent last. */
const told = () => anna.endpoint.requests.at(-1)?.messages.map(({ content }) => content);

/** A command that has begun, and is not waited for. */
const begin = (name: string) => ({ action: "run", timeout: 1, command: writes(name) });

test("words in place of an answer end the question alone, and allow nothing", async () => {
  const build = `terminal ${JSON.stringify(begin("build"))}`;
  // The build begins, and the deletion then waits for the user's consent, which is what the next
  // message talks past.
  await (await anna.thread.post(`${build}\nfs {"action": "delete", "path": "old.md"}`)).read();
  expect(anna.thread.row?.status).toBe("awaiting_action");
  await anna.ask("terminal", { action: "list" });
  // Words are no Stop: the command begun in the same turn goes on.
  expect(await growing(["build"])).toEqual(["build"]);
  expect(told()).toContainEqual(
    expect.stringMatching(/^This has not run\. .* words allow nothing\.$/),
  );
}, 60_000);

test("a Stop ends all that its turn has begun, whichever call is under way, and nothing else", async () => {
  const shell = async () => {
    const opened = await anna.ask("terminal", { action: "create" });
    return /terminal ([\w-]+)\./.exec(opened)?.[1] ?? "";
  };
  const type = (sessionId: string, name: string) => {
    return { action: "write", sessionId, input: writes(name) };
  };
  // Both shells are opened in earlier turns. What is typed into the first belongs to the turn that
  // is stopped, what is typed into the second does not.
  const [own, earlier] = [await shell(), await shell()];
  await anna.ask("terminal", begin("earlier"));
  await anna.ask("terminal", type(earlier, "typed-earlier"));

  // Keeps the turn of the new conversation under way, so that the Stop has to reach its command
  // there too.
  const part = `terminal ${JSON.stringify(begin("part"))}\nwait {"seconds": 600}`;
  // Puts its command in the background and ends, so this one is meant to stay. The script stays in
  // the foreground and ends with the turn. The last call waits for text that does not come and
  // holds the turn open.
  const calls = [
    ["terminal", { ...begin("server"), command: `${writes("server")} & echo listens` }],
    ["terminal", begin("script")],
    ["thread", { action: "create", title: "Part", message: part }],
    ["terminal", type(own, "typed")],
    ["terminal", { action: "wait", sessionId: own, pattern: "never" }],
  ];
  const line = await anna.thread.post(
    calls.map(([name, input]) => `${name} ${JSON.stringify(input)}`).join("\n"),
  );
  await line.read((read) => read.all("tool_call").length === calls.length);
  const staying = ["earlier", "typed-earlier", "server"];
  // Begins with the names that stay, since `growing` keeps the order it is given and the lists are
  // compared in order.
  const all = [...staying, "script", "part", "typed"];
  // Without this the Stop could come before a command has begun, and its silence afterwards would
  // prove nothing.
  await expect.poll(() => growing(all), { timeout: 10_000 }).toEqual(all);

  const { spaceId: space_id, userId: user_id } = anna.thread.user;
  // Asks for a message to the thread when any of the terminals exits. An exit that the Stop itself
  // causes must not produce one, which the last line checks.
  for (const { id } of anna.service.select("SELECT id FROM terminal_sessions")) {
    const wish = { event: "terminal.exited", target_id: `${id}`, thread_id: anna.thread.id };
    anna.service.writeRow("thread_subscriptions", randomUUID(), { ...wish, space_id, user_id });
  }
  await anna.thread.stop();
  await expect.poll(() => growing(all), { timeout: 10_000 }).toEqual(staying);
  expect(anna.thread.messages.map(({ role }) => role)).not.toContain("system");
}, 60_000);

test("a Stop leaves what the user has asked for in a conversation that the turn has begun", async () => {
  const create = { action: "create", title: "Supplier", message: "Hello" };
  const line = await anna.thread.post(`thread ${JSON.stringify(create)}\nwait {"seconds": 600}`);
  await line.read((read) => read.all("tool_call").length === 2);
  const [child] = anna.service.select("SELECT id FROM threads WHERE title = 'Supplier'");
  const supplier = new TestThread(anna.service, anna.thread.user, String(child?.id));
  // The turn that the first conversation began has to be over, so that the export belongs to a
  // turn of the user's own.
  await expect.poll(() => supplier.row?.status).toBe("idle");
  await (await supplier.post(`terminal ${JSON.stringify(begin("export"))}`)).read();
  await anna.thread.stop();
  // That something goes on cannot be polled for: a wrong end needs time to take effect first.
  await pause(1_000);
  expect(await growing(["export"])).toEqual(["export"]);
}, 60_000);

test("a Stop ends a statement, before it has changed anything", async () => {
  const created = await anna.ask("db", { action: "create", name: "shop" });
  const databaseId = /database ([\w-]+)/.exec(created)?.[1];
  const exec = (sql: string) => ["db", { action: "exec", databaseId, sql }] as const;
  await anna.allow(...exec("CREATE TABLE goods (n numeric); INSERT INTO goods VALUES (1)"));
  // Counts so many rows that it cannot end by itself during the test.
  const slow = "UPDATE goods SET n = (SELECT count(*) FROM generate_series(1, 1e15))";
  expect(await anna.ask(...exec(slow))).toMatch(/^asks/);
  const line = anna.decide();
  // Gives the allowed statement time to begin, so that the Stop meets it at work and not before.
  await pause(1_000);
  await anna.thread.stop();
  expect(await line).toBe("failed: Cancelled");
  // Still the value inserted above: the update left nothing behind.
  expect(await anna.ask(...exec("SELECT n FROM goods"))).toContain('["1"]');
  expect(told()).toContainEqual(expect.stringMatching(/^This was stopped .* look before/));
}, 60_000);

test("a release that waits for an earlier one is not begun behind a Stop", async () => {
  const { spaceId: space_id } = anna.thread.user;
  const release = (values: SqlRow) =>
    anna.service.writeRow("deploy_jobs", "earlier", { drive_item_id: "shop", space_id, ...values });
  anna.service.writeRow("drive_items", "shop", { space_id, type: "app", name: "Shop" });
  // An earlier release without an end, for which the new one has to wait.
  release({ created_at: 1, finished_at: null });
  // Calls still go through and are merely recorded. The spy sits on the prototype, which other
  // tests use too, so it is taken off afterwards.
  const asked = vi.spyOn(UserRequests.prototype, "ask");
  onTestFinished(() => asked.mockRestore());
  expect(await anna.ask("appdev", { action: "publish", appId: "shop" })).toMatch(/^asks/);
  const outcome = anna.decide();
  await pause(500);
  await anna.thread.stop();
  expect(await outcome).toBe("failed: Cancelled");
  // The way becomes free after the Stop. A release still waiting would begin within the pause that
  // follows.
  release({ finished_at: 2 });
  await pause(1_500);
  expect(asked).not.toHaveBeenCalled();
});

test("a Stop also ends what the turn has begun before the service was restarted", async () => {
  const ben = await ToolUser.start();
  onTestFinished(() => ben.close());
  const { thread, folder, endpoint } = ben;
  const { id: computerId, machineToken: token } = await registerDevice(
    ben.service.url,
    thread.user,
  );
  // Its shells go on without the service.
  const screens = new KeptScreens(join(folder, "screens"));
  // The shells live in the test's own process, not in the service, so closing the service leaves
  // their commands running.
  const shells = new Shells(new Places(folder), { PATH: process.env.PATH ?? "" }, screens);
  const connect = () =>
    openTestDisk(thread.service.url, { computerId, token }, folder, () => shells.methods());

  await connect();
  const calls = ["server", "script"].map((name) => {
    const command = name === "server" ? `${writes(name)} & echo listens` : writes(name);
    return `terminal ${JSON.stringify({ ...begin(name), command, computerId })}`;
  });
  const wait = 'wait {"seconds": 600}';
  await (await thread.post([...calls, wait, wait].join("\n"))).read();
  await thread.allow();
  // Not awaited, because the service is closed while this answer is still under way.
  void ben.decide();
  const names = ["server", "script"];
  await expect.poll(() => growing(names), { timeout: 10_000 }).toEqual(names);

  await ben.service.close();
  // The thread gets the new service, so the Stop below goes there. It did not begin these commands
  // itself and still has to end the script, while the server in the background stays.
  thread.service = await startTestService({
    file: join(folder, "service.db"),
    env: { MODEL_URL: endpoint.url },
  });
  await connect();
  await pause(500);
  await thread.stop();
  await expect.poll(() => growing(names), { timeout: 10_000 }).toEqual(["server"]);
}, 60_000);
