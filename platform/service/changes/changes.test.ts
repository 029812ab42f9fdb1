import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { TestService } from "../contract.ts";
import { TestThread } from "../conversation/testing.ts";
import { signInAsMember } from "../spaces/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let thread: TestThread;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  anna = await signIn(service.url, "anna");
  thread = new TestThread(service, anna);
});
afterEach(() => service.close());

const write = (path: string, content: string, more?: object) => {
  return { tool: "fs", input: { action: "write", path, content, ...more } };
};
const remove = (path: string) => ({ tool: "fs", input: { action: "delete", path } });

function askSpace(route: string, body: object | null = null, user = anna) {
  return ask(service.url, route.replace(" ", ` /spaces/${anna.spaceId}/`), body, user.token);
}

const fetchFile = (path: string) => thread.request(`GET /spaces/${anna.spaceId}/fs/${path}`);

/** Null for a file that is not there. */
function textsOf(...paths: string[]) {
  const answers = paths.map((path) => fetchFile(`main/${path}`));
  return Promise.all(
    answers.map(async (answer) => ((await answer).ok ? (await answer).text() : null)),
  );
}

const changes = () => service.select("SELECT * FROM turn_changes ORDER BY created_at");
const paths = () => service.select("SELECT * FROM turn_change_paths ORDER BY created_at");
const statuses = () => paths().map(({ status }) => status);
const filesId = () => String(service.select("SELECT id FROM storages")[0]?.id);
const stored = (path: string) => `${anna.spaceId}/${filesId()}/${path}`;
const lastChange = () => `changes/storage/${changes().at(-1)?.change_id}`;
const base64 = (text: string) => Buffer.from(text).toString("base64");

test("what a call has written is served with its type, and nothing lies outside a container", async () => {
  const storage = { space_id: anna.spaceId, type: "storage", name: "C", path: "C" };
  service.writeRow("drive_items", "c", storage);
  await thread.play(
    write("/my docs//a.ts", "ä", { containerId: "c" }),
    { tool: "fs", input: { write: { path: "b.png", content: "AP8=", encoding: "base64" } } },
    write("empty.txt", ""),
    write("../c/up.txt", "no"),
    write("x.txt", "no", { containerId: ".." }),
    { ...write("failed.txt", "no"), error: "No room" },
  );
  const [source, picture] = [await fetchFile("c/my%20docs/a.ts"), await fetchFile("main/b.png")];
  expect(source.headers.get("Content-Type")).toContain("text/plain");
  expect(await source.text()).toBe("ä");
  expect(picture.headers.get("Content-Type")).toBe("image/png");
  expect(picture.headers.get("Content-Security-Policy")).toBe("sandbox");
  expect([...new Uint8Array(await picture.arrayBuffer())]).toEqual([0, 255]);
  expect(await textsOf("empty.txt", "failed.txt", "..%2Fmain%2Fb.png")).toEqual(["", null, null]);
  expect(thread.segmentsOf(thread.replies[0]).slice(2)).toMatchObject([
    { status: "success", _fileEdit: { editType: "create", containerDriveItemId: filesId() } },
    ...Array(3).fill({ status: "error" }),
  ]);
  expect(paths()).toHaveLength(3);

  const upload = { fileName: "u.txt", base64: base64("up") };
  const { containerId, path } = (await askSpace("POST thread-files/upload-base64", upload)).body;
  expect(await (await fetchFile(`${containerId}/${path}`)).text()).toBe("up");
});

test("a turn's change is there after each call, and keeps the text from before the turn", async () => {
  await thread.play(write("a.txt", "zero"), write("b.txt", "b"));
  const steps = [write("a.txt", "one"), { wait: 5_000 }, write("a.txt", "two"), remove("b.txt")];
  const line = await thread.post(`/play ${JSON.stringify(steps)}`);
  service.clock.advance(2_000);
  const [change, path] = [changes()[1], paths()[2]];
  expect(change).toMatchObject({ type: "storage", revision: 1, item_count: 1, turn_order: 2 });
  await thread.finish(line);

  const message_id = thread.replies[1]?.id;
  expect(changes().slice(1)).toMatchObject([{ message_id, revision: 3, item_count: 2 }]);
  expect(changes()[1]?.manifest_hash).not.toBe(change?.manifest_hash);
  expect(paths().slice(2)).toMatchObject([
    {
      id: path?.id,
      path: stored("a.txt"),
      kind: "write",
      status: "pending",
      container_id: filesId(),
    },
    { path: stored("b.txt"), kind: "unlink", change_id: change?.change_id },
  ]);
  expect(paths()[2]?.updated_at).toBeGreaterThan(Number(path?.updated_at));
  expect((await askSpace(`GET ${lastChange()}/manifest`)).body).toMatchObject({
    revision: 3,
    paths: [
      { afterExists: true },
      { path: stored("b.txt"), beforeExists: true, afterExists: false },
    ],
  });
  const snapshot = async (name: string, version: string) =>
    (await askSpace(`GET ${lastChange()}/snapshot?path=${stored(name)}&version=${version}`)).body
      .data;
  expect(await snapshot("a.txt", "before")).toBe(base64("zero"));
  expect(await snapshot("a.txt", "after")).toBe(base64("two"));
  expect(await snapshot("b.txt", "after")).toBeNull();
});

test("a restore puts back what it can, and tells what it could not", async () => {
  const restore = async (...names: string[]) => {
    const scope = names.length ? { type: "paths", paths: names.map(stored) } : { type: "all" };
    return (await askSpace(`POST ${lastChange()}/restore`, { scope })).body;
  };
  const files = ["new-1.txt", "changed-2.txt", "deleted-3.txt"];
  const [old, changed] = ["Old", "New"].map((word) => expect.stringContaining(word));
  await thread.finish(thread.post("[mock:changes,3]"));
  expect((await restore("deleted-3.txt")).status).toBe("succeeded");
  expect(await textsOf(...files)).toEqual([changed, changed, old]);
  await restore();
  expect(await textsOf(...files)).toEqual([null, old, old]);

  await thread.play(write("d.txt", "d"), write("in/e.txt", "e"));
  await thread.putFolderAt("in/e.txt");
  const errors = ['"in/e.txt" is a folder'];
  expect(await restore("in/e.txt")).toEqual({ status: "failed", restoredPaths: [], errors });
  expect((await restore("changed-2.txt")).status).toBe("failed");
  expect(await restore()).toEqual({ status: "partial", restoredPaths: [stored("d.txt")], errors });

  await thread.finish(thread.post("[mock:expire]"));
  expect(changes().map(({ status }) => status)).toEqual(["expired", "expired"]);
  expect((await restore()).status).toBe("unavailable");
  expect((await askSpace(`GET ${lastChange()}/manifest`)).status).toBe(410);

  await thread.play(write("e.txt", "e"));
  const { clock, select } = thread.service;
  for (const days of [89, 2]) {
    expect(changes().at(-1)?.status).toBe("pending");
    clock.time += days * 86_400_000;
    clock.advance(3_600_000);
  }
  await expect.poll(() => changes().at(-1)?.status).toBe("expired");
  expect(select("SELECT hash FROM file_contents")).toEqual([]);
});

test("a file in a folder that is closed to writing stays, and nobody is told else", async () => {
  await thread.play(write("closed/a.txt", "a"), write("b.txt", "b"));
  // The disk refuses nothing to root, as whom tests may run.
  const access = vi.spyOn(fs, "accessSync").mockImplementation((folder) => {
    if (/closed$/.test(String(folder))) throw new Error("permission denied");
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    access.mockRestore();
    syncBuiltinESMExports();
  });
  const { body } = await askSpace(`POST ${lastChange()}/restore`, { scope: { type: "all" } });
  expect(body).toMatchObject({ status: "partial", restoredPaths: [stored("b.txt")] });
  expect(body.errors).toEqual([expect.stringContaining("closed to writing")]);

  await thread.play(
    write("closed/a.txt", "new"),
    write("closed/in/b.txt", "b"),
    remove("closed/a.txt"),
  );
  const calls = thread.segmentsOf(thread.replies[1]).filter(({ type }) => type === "tool_call");
  expect(calls.map(({ status }) => status)).toEqual(["error", "error", "error"]);
  expect(await textsOf("closed/a.txt", "closed/in/b.txt")).toEqual(["a", null]);
});

test("the files of a computer are read and restored by its calls, while it is online", async () => {
  await thread.play(write("/home/a.txt", "a", { computerId: "office" }), write("b.txt", "b"));
  expect(paths()[0]).toMatchObject({ type: "files", path: "/home/a.txt", container_id: null });
  const rpc = (method: string, params?: object) =>
    askSpace("POST computers/office/rpc", {
      method: `checkpoints.${method}`,
      params: { checkpointId: changes()[0]?.change_id, ...params },
    });
  expect((await rpc("getManifest")).body.result.mutations).toEqual([
    { path: "/home/a.txt", kind: "write", before: { exists: false }, after: { exists: true } },
  ]);
  expect((await rpc("readSnapshot", { path: "/home/a.txt", version: "after" })).body).toEqual({
    result: { data: base64("a") },
  });

  const restore = () => rpc("restore", { scope: { type: "all" }, version: "before" });
  await thread.finish(thread.post("[mock:computer,offline]"));
  expect((await restore()).status).toBe(503);
  await thread.finish(thread.post("[mock:computer,online]"));
  expect((await restore()).body.result.restoredPaths).toEqual(["/home/a.txt"]);
  expect(await textsOf("b.txt")).toEqual(["b"]);
  expect(service.select("SELECT label FROM computer_space_memberships")).toEqual([
    { label: "Office" },
  ]);
});

const undo = (index: number, more?: object) =>
  askSpace(`POST changes/undo/${thread.id}/apply`, {
    messageId: thread.replies[index]?.id,
    ...more,
  });
const redo = (body?: object) => askSpace(`POST changes/undo/${thread.id}/redo`, body);

test("a message is undone with all later ones, and redone to where each file stood", async () => {
  await thread.play(write("c.txt", "one"));
  await thread.play(write("c.txt", "two"));
  await thread.play(write("c.txt", "three"), write("d.txt", "d"));
  const decide = (index: number, status: string) =>
    anna.upload([
      { table: "turn_change_paths", op: "PATCH", id: String(paths()[index]?.id), data: { status } },
    ]);
  await decide(1, "accepted");
  await askSpace(`POST ${lastChange()}/restore`, {
    scope: { type: "paths", paths: [stored("d.txt")] },
  });
  await decide(3, "restored");

  const messageId = thread.replies[1]?.id;
  const changeIds = changes()
    .slice(1)
    .map(({ id }) => id);
  // The second time as by a client that got no answer.
  for (const answer of [await undo(1), await undo(1)]) {
    expect(answer.body).toEqual({ messageId, changeIds });
  }
  expect(await textsOf("c.txt", "d.txt")).toEqual(["one", null]);
  expect(statuses()).toEqual(["pending", "restored", "restored", "restored"]);
  expect(thread.row?.file_undo_change_ids).toBe(JSON.stringify(changeIds));

  await redo();
  expect(await textsOf("c.txt", "d.txt")).toEqual(["three", null]);
  expect(statuses()).toEqual(["pending", "accepted", "pending", "restored"]);
  expect(changes().map(({ status }) => status)).toEqual(["pending", "pending", "pending"]);
  expect(thread.row).toMatchObject({ file_undo_message_id: null, file_undo_change_ids: null });
});

test("an undo finds a file that was renamed since, alone or with its folder", async () => {
  await thread.play(write("docs/a.txt", "one"));
  await thread.play(write("docs/a.txt", "two"), write("docs/new.txt", "new"));
  const rename = (oldPath: string, newPath: string) =>
    askSpace("POST fs/rename", { containerId: filesId(), oldPath, newPath });
  await rename("docs/a.txt", "docs/b.txt");
  await rename("docs", "notes");
  await thread.play(write("notes/b.txt", "three"));
  await undo(1);
  expect(await textsOf("docs/a.txt", "notes/b.txt", "notes/new.txt")).toEqual([null, "one", null]);
  await rename("notes/b.txt", "c.txt");
  await redo();
  expect(await textsOf("notes/b.txt", "c.txt", "notes/new.txt")).toEqual([null, "three", "new"]);
  expect(paths().map(({ path }) => path)).toEqual(
    ["c.txt", "c.txt", "notes/new.txt", "c.txt"].map(stored),
  );
});

test("what files held is kept once, for as long as somebody can have it back", async () => {
  const kept = () =>
    service
      .select("SELECT content FROM file_contents ORDER BY content")
      .map(({ content }) => Buffer.from(content as Uint8Array).toString());
  for (const text of ["one", "two", "one"]) await thread.play(write("c.txt", text));
  await thread.play(write("c.txt", "draft"), write("c.txt", "three"));
  expect(kept()).toEqual(["one", "three", "two"]);

  await undo(1);
  expect(kept()).toEqual(["one", "three", "two"]);
  await thread.play({ text: "On" });
  expect(kept()).toEqual(["one"]);

  const deletion = { table: "threads", op: "DELETE", id: thread.id } as const;
  await thread.user.upload([deletion]);
  expect(kept()).toEqual(["one"]);
  service.clock.advance(8 * 86_400_000);
  await expect.poll(kept).toEqual([]);
});

test("nothing is redone after a new message or a revert, and an edit takes the snapshots along", async () => {
  await thread.play(write("c.txt", "one"));
  await thread.play(write("c.txt", "two"));
  await undo(1);
  await thread.play({ text: "On" });
  await redo();
  expect(await textsOf("c.txt")).toEqual(["one"]);

  const messageId = String(thread.messages[0]?.id);
  await askSpace("POST drive/revert", { threadId: thread.id, messageId, force: true });
  await redo();
  expect(await textsOf("c.txt")).toEqual([null]);

  await thread.post(`/play ${JSON.stringify([write("e.txt", "e"), { wait: 9_000 }])}`);
  service.clock.advance(2_000);
  await thread.finish(thread.post("/play []", { truncateFromMessageId: messageId }));
  expect([changes(), service.select("SELECT id FROM snapshots")]).toEqual([[], []]);
});

test("what others have written since goes only by force, and comes back with a redo", async () => {
  const other = new TestThread(service, anna);
  const writeElsewhere = async (content: string) => {
    service.clock.advance(1000);
    await other.play(write("c.txt", content), { text: "Done." });
    service.clock.advance(1000);
  };
  const newerText = { fileNames: ["c.txt"], threadIds: [other.id] };
  await thread.play(write("c.txt", "one"), write("d.txt", "d"));
  await writeElsewhere("two");

  expect(await undo(0)).toMatchObject({ status: 409, body: newerText });
  expect(await textsOf("c.txt", "d.txt")).toEqual(["two", "d"]);
  expect([statuses(), thread.row?.file_undo_message_id]).toEqual([Array(3).fill("pending"), null]);
  await undo(0, { force: true });
  expect([await textsOf("c.txt"), statuses()]).toEqual([[null], Array(3).fill("restored")]);
  await redo();
  expect([await textsOf("c.txt"), statuses()]).toEqual([["two"], Array(3).fill("pending")]);

  await undo(0, { force: true });
  await writeElsewhere("three");
  expect(await redo()).toMatchObject({ status: 409, body: newerText });
  expect(await textsOf("c.txt", "d.txt")).toEqual(["three", null]);
  await redo({ force: true });
  expect(await textsOf("c.txt", "d.txt")).toEqual(["two", "d"]);

  await writeByHand("d.txt", "by hand");
  expect((await undo(0)).body).toMatchObject({ fileNames: ["c.txt", "d.txt"] });
  await undo(0, { force: true });
  await redo();
  expect(await textsOf("c.txt", "d.txt")).toEqual(["two", "by hand"]);
});

test("a text that was written by hand since goes only by force, whatever puts a file back", async () => {
  await thread.play(write("a.txt", "one"), write("b.txt", "b"));
  await thread.play(write("a.txt", "two"));
  await writeByHand("a.txt", "by hand");
  const messageId = String(thread.messages[0]?.id);
  const revert = { threadId: thread.id, messageId, force: false };
  expect(await askSpace("POST drive/revert", revert)).toMatchObject({
    status: 409,
    body: { fileNames: ["a.txt"] },
  });
  expect([await textsOf("a.txt"), statuses()]).toEqual([["by hand"], Array(3).fill("pending")]);

  const restore = async (index: number, more?: object) => {
    const route = `POST changes/storage/${changes()[index]?.change_id}/restore`;
    return (await askSpace(route, { scope: { type: "all" }, force: false, ...more })).body;
  };
  const left = { newerPaths: [stored("a.txt")], threadTitles: [], errors: [] };
  expect(await restore(1)).toEqual({ status: "failed", restoredPaths: [], ...left });
  expect(await restore(0)).toEqual({
    status: "partial",
    restoredPaths: [stored("b.txt")],
    ...left,
  });
  expect(await textsOf("a.txt", "b.txt")).toEqual(["by hand", null]);
  expect(await restore(1, { force: true })).toMatchObject({ status: "succeeded" });
  // Its row still says "pending", but what the file holds now is no text of the user's.
  expect(await restore(0)).toMatchObject({ status: "succeeded" });
  expect(await textsOf("a.txt")).toEqual([null]);
});

const trashed = async (): Promise<{ id: string; path: string }[]> =>
  (await askSpace("GET fs/trash")).body.files;

test("what an agent deletes, or an undo takes away, is in the trash as it was last, also without its chat", async () => {
  await writeByHand("a.txt", "mine");
  await thread.play(remove("a.txt"), write("docs/b.txt", "one"));
  await thread.play(write("docs/b.txt", "two"));
  await undo(0);
  // The file is there again.
  expect(await textsOf("a.txt", "docs/b.txt")).toEqual(["mine", null]);
  await thread.play(remove("a.txt"));
  await anna.upload([{ table: "threads", op: "DELETE", id: thread.id }]);

  const files = await trashed();
  expect(files.map(({ path }) => path).sort()).toEqual(["a.txt", "a.txt", "docs/b.txt"]);
  const byPath = new Map(files.map(({ id, path }) => [path, id]));
  await askSpace("POST fs/restore", { ids: [...byPath.values()] });
  expect(await textsOf("a.txt", "docs/b.txt")).toEqual(["mine", "two"]);
});

test("the name of a file that an agent has deleted leads to none that had it before", async () => {
  await writeByHand("letter.md", "Miller");
  const paths = { oldPath: "letter.md", newPath: "miller.md" };
  await askSpace("POST fs/rename", { containerId: filesId(), ...paths });
  const placeNow = async () =>
    (await askSpace(`GET fs/moved?containerId=${filesId()}&path=letter.md`)).body.place;
  expect(await placeNow()).toMatchObject({ path: "miller.md" });
  await thread.play(write("letter.md", "Smith"), remove("letter.md"));
  expect(await placeNow()).toBeNull();
});

const writeByHand = (path: string, content: string) =>
  askSpace(`POST containers/${filesId()}/write`, { path, content });

test.each(["two turns", "two writes of a turn"])(
  "a text that was written by hand between %s goes only by force, whatever puts a file back",
  async (between) => {
    await writeByHand("a.txt", "mine");
    if (between === "two turns") {
      await thread.play(write("a.txt", "one"));
      await writeByHand("a.txt", "by hand");
      await thread.play(write("a.txt", "two"));
    } else {
      const steps = [write("a.txt", "one"), { wait: 5_000 }, write("a.txt", "two")];
      const line = await thread.post(`/play ${JSON.stringify(steps)}`);
      service.clock.advance(2_000);
      await writeByHand("a.txt", "by hand");
      await thread.finish(line);
    }
    const named = { status: 409, body: { fileNames: ["a.txt"] } };
    expect(await undo(0)).toMatchObject(named);
    const messageId = String(thread.messages[0]?.id);
    const revert = { threadId: thread.id, messageId, force: false };
    expect(await askSpace("POST drive/revert", revert)).toMatchObject(named);
    const restore = async (force: boolean) => {
      const route = `POST changes/storage/${changes()[0]?.change_id}/restore`;
      return (await askSpace(route, { scope: { type: "all" }, force })).body;
    };
    expect(await restore(false)).toMatchObject({ newerPaths: [stored("a.txt")] });
    expect(await textsOf("a.txt")).toEqual(["two"]);
    await restore(true);
    expect(await textsOf("a.txt")).toEqual(["mine"]);
  },
);

test.each(["stands there", "was gone over since"])(
  "what a colleague's agent has written goes only by force, also when it %s",
  async (fate) => {
    const ben = new TestThread(service, await signInAsMember(service, anna, "ben"));
    await thread.play(write("a.txt", "one"));
    await ben.play(write("a.txt", "Ben's"));
    if (fate !== "stands there") await thread.play(write("a.txt", "two"));
    const route = `POST changes/storage/${changes()[0]?.change_id}/restore`;
    const restored = await askSpace(route, { scope: { type: "all" }, force: false });
    expect(restored.body).toMatchObject({ newerPaths: [expect.stringMatching(/a.txt$/)] });
  },
);

test("a file that another thread has written into since is named with it, and comes back only by force", async () => {
  const other = new TestThread(service, anna);
  await anna.upload([other.put({ title: "Prices" })]);
  const restore = async (of: TestThread, force = false) => {
    const change = changes().find(({ thread_id }) => thread_id === of.id);
    const route = `POST changes/storage/${change?.change_id}/restore`;
    return (await askSpace(route, { scope: { type: "all" }, force })).body;
  };
  const newerPaths = [stored("a.txt")];
  const steps = [write("a.txt", "list"), { wait: 50_000 }, write("a.txt", "list, checked")];
  const line = await thread.post(`/play ${JSON.stringify(steps)}`);
  service.clock.advance(2_000);
  await other.play(write("a.txt", "list, filled in"));
  await thread.finish(line);
  // Each has written after the other.
  expect(await restore(thread)).toMatchObject({ newerPaths, threadTitles: ["Prices"] });
  expect(await restore(other)).toMatchObject({ newerPaths });
  expect(await textsOf("a.txt")).toEqual(["list, checked"]);
  await restore(thread, true);
  expect([await textsOf("a.txt"), statuses()]).toEqual([[null], ["pending", "restored"]]);
});

test("what was kept in the middle of a turn is what an undo brings back", async () => {
  const steps = [write("a.txt", "one"), { wait: 5_000 }, write("a.txt", "two")];
  const line = await thread.post(`/play ${JSON.stringify(steps)}`);
  service.clock.advance(2_000);
  const data = { status: "accepted" };
  const id = String(paths()[0]?.id);
  await anna.upload([{ table: "turn_change_paths", op: "PATCH", id, data }]);
  await thread.finish(line);
  expect(statuses()).toEqual(["pending"]);
  const restored = await askSpace(`POST ${lastChange()}/restore`, {
    scope: { type: "all" },
    force: false,
  });
  expect([restored.body.status, await textsOf("a.txt")]).toEqual(["succeeded", ["one"]]);
});

test("an undo that a folder is in the way of changes nothing", async () => {
  await thread.play(write("d.txt", "d"), write("e.txt", "e"));
  await thread.putFolderAt("e.txt");
  expect(await undo(0)).toMatchObject({ status: 409, body: { error: '"e.txt" is a folder' } });
  expect(await textsOf("d.txt")).toEqual(["d"]);
  expect([statuses(), thread.row?.file_undo_message_id]).toEqual([["pending", "pending"], null]);
  // The other one had to go for the folder.
  expect(await trashed()).toMatchObject([{ path: "e.txt" }]);
});

test("files are for members, and a change for its user alone", async () => {
  await thread.play(write("b.txt", "b", { computerId: "office" }), write("a.txt", "a"));
  const ben = await signIn(service.url, "ben");
  const params = { checkpointId: changes()[0]?.change_id };
  const ofChanges: [string, object?][] = [
    [`GET ${lastChange()}/manifest`],
    [`GET ${lastChange()}/snapshot?path=${stored("a.txt")}&version=after`],
    [`POST ${lastChange()}/restore`, { scope: { type: "all" } }],
    ["POST computers/office/rpc", { method: "checkpoints.getManifest", params }],
  ];
  const expectRefused = async (requests: typeof ofChanges) => {
    for (const [route, body] of requests) {
      expect([route, (await askSpace(route, body, ben)).status]).toEqual([route, 404]);
    }
  };
  await expectRefused([
    ...ofChanges,
    ["GET fs/main/a.txt"],
    ["GET fs/search?query=a&mode=content"],
    ["POST computers/office/live-sessions"],
  ]);
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
  await expectRefused(ofChanges);

  const file = `${service.url}/spaces/${anna.spaceId}/fs/main/a.txt`;
  expect((await fetch(file)).status).toBe(401);
  expect((await fetch(`${file}?token=${ben.token}`)).status).toBe(200);
});

test("a member can't pass off a change of their own as one of a colleague's thread, and so learn its title", async () => {
  await anna.upload([thread.put({ title: "Salaries" })]);
  const ben = await signInAsMember(service, anna, "ben");
  const [first, second] = [new TestThread(service, ben), new TestThread(service, ben)];
  await first.play(write("b.txt", "one"));
  service.clock.advance(1000);
  await second.play(write("b.txt", "two"));
  const id = String(paths().at(-1)?.id);
  await ben.upload([
    { op: "PATCH", table: "turn_change_paths", id, data: { thread_id: thread.id } },
  ]);
  const route = `POST changes/storage/${changes()[0]?.change_id}/restore`;
  const { body } = await askSpace(route, { scope: { type: "all" }, force: false }, ben);
  expect(body).toMatchObject({ newerPaths: [expect.stringMatching(/b.txt$/)] });
  expect(body.threadTitles).not.toContain("Salaries");
});
