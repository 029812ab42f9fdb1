/*
 * Runs a real service on a temporary folder and drives it with HTTP requests, while a test device
 * connected to the same service answers for the files. Before a test starts, a user, a registered
 * device and a `mount` row are set up, so that container `mount` stands for `work` in the folder;
 * what the device keeps for itself lies beside it in `state`. The tests compare answers of the
 * service with what lies on the disk. To change how the device behaves, a test drops its socket
 * and connects another one with the same `hello`.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { lacksMethod } from "#shared/types/computer-line.ts";
import { nameRefusedText, nameTakenText } from "#shared/types/failure-codes.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import {
  computersTokenFor,
  openTestComputer,
  openTestDisk,
  registerDevice,
  testReport,
} from "./testing.ts";

/**
 * Set anew before a test runs and shared with the helpers below, so these tests can't run at the
 * same time within this file.
 */
let service: TestService;
let anna: TestUser;
let folder: string;
let hello: { computerId: string; token: string };
/**
 * The latest connection. A test that opens its own and later drops it by `device.socket` has to
 * assign it here first.
 */
let device: Awaited<ReturnType<typeof openTestComputer>>;
/** Has the device's program connect, also once more. */
let connect: () => Promise<void>;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "device-"));
  service = await startTestService();
  anna = await signIn(service.url, "anna");
  const { id, machineToken: token } = await registerDevice(service.url, anna);
  hello = { computerId: id, token };
  // The same `hello` and the same folder are used again, so what lies in `state/trash` outlasts a
  // reconnect.
  connect = async () => {
    device = await openTestDisk(service.url, hello, folder);
  };
  await connect();
  // `DeviceFolders.find` takes this row for a device's folder because of its type, its
  // `mount_path` and its space. The id of the row is the `containerId` in the requests below.
  service.writeRow("drive_items", "mount", {
    space_id: anna.spaceId,
    type: "mount",
    name: "Work",
    path: "Work",
    computer_id: id,
    mount_path: join(folder, "work"),
  });
  // `a.txt` has ten bytes, one digit per offset, so sizes and ranges can be read off directly.
  mkdirSync(join(folder, "work/docs/deep"), { recursive: true });
  writeFileSync(join(folder, "work/docs/a.txt"), "0123456789");
});
// Without `force`, `rmSync` throws where nothing lies, so a test may move what is in `folder` but
// not `folder` itself.
afterEach(async () => {
  await service.close();
  rmSync(folder, { recursive: true });
});

/**
 * `headers` come after the token, so a test can replace `Authorization` with that of someone else.
 */
const get = (path: string, headers = {}, signal?: AbortSignal) =>
  fetch(`${service.url}/spaces/${anna.spaceId}/${path}`, {
    headers: { Authorization: `Bearer ${anna.token}`, ...headers },
    signal,
  });

test("members list, read and write a folder of a device, until that is offline", async () => {
  expect(await (await get("fs?containerId=mount")).json()).toMatchObject({
    entries: [{ name: "docs", type: "dir" }],
    hasMore: false,
  });
  // Even with a budget of 0 the first level of folders is opened: `docs` is listed, `docs/deep` is
  // not.
  const { listings } = await (await get("fs/tree?containerId=mount&budget=0")).json();
  expect(Object.keys(listings)).toEqual(["", "docs"]);
  // The order counts here: folders come before files, although "a.txt" sorts before "deep".
  expect(listings.docs.entries).toMatchObject([{ name: "deep" }, { name: "a.txt", size: 10 }]);

  // A range includes its last byte, while `stream` in `DeviceFolders` takes an end that is left
  // out. Bytes 2 to 4 are thus start 2 and end 5, a length of 3.
  const part = await get("fs/mount/docs/a.txt", { Range: "bytes=2-4" });
  expect([part.status, await part.text()]).toEqual([206, "234"]);
  const write = { path: "docs/b.txt", content: "Grüße" };
  const route = `POST /spaces/${anna.spaceId}/containers/mount/write`;
  expect((await ask(service.url, route, write, anna.token)).status).toBe(200);
  // `null` says that no file is expected there. The write before has just made one, so this is
  // refused as outdated, while a write without `replaces` goes through.
  const outdated = await ask(service.url, route, { ...write, replaces: null }, anna.token);
  expect([outdated.status, outdated.body.error]).toEqual([409, "file_changed"]);
  expect(readFileSync(join(folder, "work/docs/b.txt"), "utf8")).toBe("Grüße");

  const change = (name: string, body: object) =>
    ask(
      service.url,
      `POST /spaces/${anna.spaceId}/fs/${name}`,
      { containerId: "mount", ...body },
      anna.token,
    );
  // The link leads to `docs/a.txt` itself. Renaming it to that path must still count as taken,
  // since a plain rename on the disk would put the link in place of the file.
  symlinkSync("docs/a.txt", join(folder, "work/link"));
  // These run one after the other, and the second needs the folder that the first one makes. The
  // quote and `$HOME` in the names show that no shell gets to interpret them.
  const statuses = [
    await change("create", { path: "it's new", type: "dir" }),
    await change("rename", { oldPath: "docs/b.txt", newPath: "it's new/$HOME.txt" }),
    await change("create", { path: "docs/a.txt", type: "file" }),
    await change("rename", { oldPath: "docs/a.txt", newPath: "it's new" }),
    await change("rename", { oldPath: "link", newPath: "docs/a.txt" }),
    await change("rename", { oldPath: "gone", newPath: "back" }),
    await change("create", { path: "ü".repeat(200), type: "dir" }),
  ].map(({ status, body }) => [status, body.error]);
  const isTaken = [409, nameTakenText];
  const done = [200, undefined];
  const isGone = [422, '"gone" is no longer there.'];
  // 200 times "ü" is 400 bytes in UTF-8, and file systems on Linux commonly take 255 bytes for a
  // name.
  const isTooLong = [422, "This name is too long."];
  expect(statuses).toEqual([done, done, isTaken, isTaken, isTaken, isGone, isTooLong]);
  expect(readFileSync(join(folder, "work/it's new/$HOME.txt"), "utf8")).toBe("Grüße");
  // Three of the refused calls aimed at this file or started from it, and none may have touched
  // it.
  expect(readFileSync(join(folder, "work/docs/a.txt"), "utf8")).toBe("0123456789");

  const refusals: Record<string, [number, string]> = {
    "fs?containerId=mount&path=gone": [404, "directory_not_found"],
    "fs/mount/gone.txt": [404, "file_not_found"],
    "fs?containerId=mount&path=..": [400, '".." is no path of a file.'],
  };
  for (const [path, [status, error]] of Object.entries(refusals)) {
    const answer = await get(path);
    expect([path, answer.status, (await answer.json()).error]).toEqual([path, status, error]);
  }
  // This is how a disk looks that is not plugged in. `open` fails at `fs.stat`, then lists the
  // root of the folder, and as that fails too, its error is the one that is answered instead of
  // `file_not_found`.
  renameSync(join(folder, "work"), join(folder, "away"));
  expect((await (await get("fs/mount/docs/a.txt")).json()).error).toBe("directory_not_found");
  // A 404 would count as deleted.
  const isAway = { status: 422, body: { error: 'The folder "work" can\'t be reached now.' } };
  expect(await change("delete", { path: "docs/a.txt" })).toMatchObject(isAway);
  // The folder is still away here, so a 403 also shows that the request is refused before the
  // device is asked for the file.
  const passedOn = { "X-Forwarded-For": "10.0.0.9" };
  expect((await get("fs?containerId=mount", passedOn)).status).toBe(403);
  expect((await get("fs/mount/docs/a.txt", passedOn)).status).toBe(403);

  device.socket.terminate();
  // The service notices the lost connection a moment later, so this asks until the answer changes.
  await vi.waitFor(async () => {
    const answer = await get("fs?containerId=mount");
    expect([answer.status, (await answer.json()).error]).toEqual([503, "computer_offline"]);
  });
});

test("what is deleted in a folder of a device waits there, until it is restored or let go", async () => {
  const change = async (name: string, body: object) => {
    const route = `POST /spaces/${anna.spaceId}/fs/${name}`;
    return ask(service.url, route, body, anna.token);
  };
  const trashed = async () => (await (await get("fs/trash")).json()).files;
  const work = join(folder, "work");
  const containerId = "mount";
  const { body: file } = await change("delete", { containerId, path: "docs/a.txt" });
  // One request can have several outcomes: `docs` is trashed, the path that leads out of the
  // folder is refused, and `gone` shows up in neither list. Asked for alone, a path that is gone
  // gets a 404, as below.
  const { body: both } = await change("delete", {
    containerId,
    paths: ["docs", "gone", "../state"],
  });
  expect(both).toMatchObject({
    trashed: [["docs", expect.any(String)]],
    refused: [["../state", expect.any(String)]],
  });
  expect(readdirSync(work)).toEqual([]);
  expect(await trashed()).toMatchObject([
    { containerId, path: "docs/a.txt", type: "file", size: 10 },
    { containerId, path: "docs", type: "dir" },
  ]);
  expect((await change("delete", { containerId, path: "docs" })).status).toBe(404);

  // The agent works with the token of its own computer.
  const computersToken = await computersTokenFor(service.url, anna);
  // The id is still valid, and it is restored further down, so neither call may have had an effect
  // in spite of its 403.
  for (const name of ["purge", "restore"]) {
    const route = `POST /spaces/${anna.spaceId}/fs/${name}`;
    const { status } = await ask(service.url, route, { ids: [file.id] }, computersToken);
    expect(status).toBe(403);
  }

  // Something else has taken the place of the folder.
  writeFileSync(join(work, "docs"), "");
  // `docs` is a file by now and can't hold `a.txt`, which therefore comes back at the top of the
  // folder.
  expect(
    (await change("restore", { containerId, path: "docs/a.txt", id: file.id })).body.path,
  ).toBe("a.txt");
  // A trashed item is a pair of its path and its id.
  const [[, docsId]] = both.trashed;
  // The name `docs` is taken, so the folder comes back as "docs 2". The file was restored just
  // before; its refusal doesn't keep the other id from being restored.
  expect((await change("restore", { ids: [docsId, file.id] })).body).toEqual({
    restored: [[docsId, "docs 2"]],
    refused: [[file.id, "This is no longer in the trash."]],
  });
  expect(readdirSync(work).toSorted()).toEqual(["a.txt", "docs", "docs 2"]);
  expect(await trashed()).toEqual([]);

  const { body: last } = await change("delete", { containerId, path: "a.txt" });
  device.socket.terminate();
  await vi.waitFor(async () => {
    expect((await change("restore", { containerId, path: "a.txt", id: last.id })).status).toBe(503);
  });
  // The restore that failed must not have used up the entry.
  expect(await trashed()).toHaveLength(1);
  // Letting go works while the device is offline: the entry vanishes from the list at once, and
  // the files stay on the device until it connects again.
  expect((await change("purge", { ids: [last.id] })).status).toBe(200);
  expect(await trashed()).toEqual([]);
  expect(readdirSync(join(folder, "state/trash"))).toEqual([last.id]);
  await connect();
  await vi.waitFor(() => expect(readdirSync(join(folder, "state/trash"))).toEqual([]));
});

test("what was deleted in a folder goes back into it when that is disconnected, once its device is there", async () => {
  const route = `POST /spaces/${anna.spaceId}/fs/delete`;
  // The file goes first, so `docs` is kept without it. Both entries have to come back for the file
  // to lie at its old path.
  for (const path of ["docs/a.txt", "docs"]) {
    await ask(service.url, route, { containerId: "mount", path }, anna.token);
  }
  expect(readdirSync(join(folder, "work"))).toEqual([]);
  device.socket.terminate();
  await vi.waitFor(async () => expect((await get("fs?containerId=mount")).status).toBe(503));
  // Writing `null` removes the row, which disconnects the folder while its device is offline.
  service.writeRow("drive_items", "mount", null);
  // Eight days pass for the service before the device returns, and the files must still come back.
  service.clock.advance(8 * 86_400_000);
  await connect();
  const file = join(folder, "work/docs/a.txt");
  // `readFileSync` throws as long as the file is missing, and `waitFor` takes that as a reason to
  // try again.
  await vi.waitFor(() => expect(readFileSync(file, "utf8")).toBe("0123456789"));
  expect(readdirSync(join(folder, "state/trash"))).toEqual([]);
  await vi.waitFor(() => expect(service.select("SELECT id FROM device_trash")).toEqual([]));
});

test("another user of the same machine leaves the trash of the first one alone", async () => {
  const change = async (name: string, body: object) => {
    const route = `POST /spaces/${anna.spaceId}/fs/${name}`;
    return (await ask(service.url, route, { containerId: "mount", ...body }, anna.token)).status;
  };
  const trashed = async () => (await (await get("fs/trash")).json()).files;
  await change("delete", { path: "docs" });
  const [{ id }] = await trashed();
  device.socket.terminate();
  // The second user has a folder of their own, in which nothing of the first user's trash is
  // found.
  const other = join(folder, "home/ben");
  mkdirSync(other, { recursive: true });
  // The computer's id and token stay the same; the name of the user in the report is what differs.
  const report = { ...testReport, os_username: "ben" };
  const bens = await openTestDisk(service.url, { ...hello, report }, other);
  await vi.waitFor(async () => expect((await get("fs?containerId=mount")).status).toBe(200));
  bens.socket.terminate();
  await connect();
  // That the second user's program doesn't have the files must not count as their loss, so the
  // entry is still there. The restore then shows that the files are too.
  expect(await trashed()).toMatchObject([{ path: "docs" }]);
  expect(await change("restore", { path: "docs", id })).toBe(200);
});

test("a deletion whose answer is lost shows in the trash once the device is back", async () => {
  device.socket.terminate();
  // The device really puts the folder away and then drops the line before it answers. `device` is
  // read when the method runs, by which time it is this new connection.
  device = await openTestDisk(service.url, hello, folder, (methods) => ({
    "fs.keep": async (params, context) => {
      await methods["fs.keep"]?.(params, context);
      device.socket.terminate();
    },
  }));
  const route = `POST /spaces/${anna.spaceId}/fs/delete`;
  const asked = { containerId: "mount", path: "docs" };
  const { status, body } = await ask(service.url, route, asked, anna.token);
  expect([status, body.error]).toEqual([503, "computer_offline"]);
  const trashed = async () => (await (await get("fs/trash")).json()).files;
  // With no answer the service can't know that the deletion took place, so nothing is listed until
  // the device connects again.
  expect(await trashed()).toEqual([]);
  await connect();
  await vi.waitFor(async () =>
    expect(await trashed()).toMatchObject([{ path: "docs", type: "dir" }]),
  );
});

// `main` has its files in the service itself, and restoring has to work there just as on a device.
test.each(["main", "mount"])(
  "what was deleted out of a folder of %s before that comes back into it",
  async (containerId) => {
    const change = async (route: string, body: object) =>
      (await ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token)).body;
    await change(`containers/${containerId}/write`, { path: "new/a.txt", content: "" });
    const { id: fileId } = await change("fs/delete", { containerId, path: "new/a.txt" });
    const { id: folderId } = await change("fs/delete", { containerId, path: "new" });
    // The ids name the file first, but the folder has to be put back first. That way the folder
    // gets its old name and the file finds its old place in it.
    const { restored } = await change("fs/restore", { ids: [fileId, folderId] });
    expect(restored).toEqual([
      [folderId, "new"],
      [fileId, "new/a.txt"],
    ]);
  },
);

test("members upload into a folder of a device, whose folders may be made for that", async () => {
  // `within` goes out as `folder`: it has to exist already, and folders missing between it and the
  // path are made.
  const upload = async (path: string, within = "") => {
    const form = new FormData();
    for (const [name, value] of Object.entries({ containerId: "mount", path, folder: within })) {
      form.append(name, value);
    }
    form.append("lastModified", "920000000000");
    form.append("file", new File(["new"], "new.txt"));
    const route = `POST /spaces/${anna.spaceId}/drive/upload`;
    return (await ask(service.url, route, form, anna.token)).status;
  };
  const makeFolder = async (path: string, within: string) => {
    const body = { containerId: "mount", path, folder: within };
    return (await ask(service.url, `POST /spaces/${anna.spaceId}/fs/create`, body, anna.token))
      .status;
  };
  // The first call makes `docs/x` along the way, and asking for a folder that is already there
  // succeeds as well.
  expect([await makeFolder("docs/x/y", "docs"), await makeFolder("docs/x", "docs")]).toEqual([
    200, 200,
  ]);
  expect(await upload("docs/x/new.txt", "docs")).toBe(200);
  expect(readFileSync(join(folder, "work/docs/x/new.txt"), "utf8")).toBe("new");
  // The time from the form arrives on the device's disk, as `putInPlace` sends it along as
  // `modifiedAt`.
  expect(statSync(join(folder, "work/docs/x/new.txt")).mtimeMs).toBe(920_000_000_000);
  const taken = [await upload("docs/a.txt"), await upload("docs")];
  expect([...taken, await makeFolder("docs/a.txt", "docs")]).toEqual([409, 409, 409]);
  // `gone` is the folder that has to be there, so it is not made on the way, neither for a file
  // nor for a folder.
  expect([await upload("gone/new.txt", "gone"), await makeFolder("gone/x", "gone")]).toEqual([
    404, 404,
  ]);
  expect(readFileSync(join(folder, "work/docs/a.txt"), "utf8")).toBe("0123456789");
});

test.each([
  ["piece by piece", null, ["fs.unpack", "fs.unpack"]],
  ["at once to an older program", lacksMethod("fs.unpack"), ["fs.unpack", "fs.write"]],
  [
    "at once to a disk that has no room for pieces",
    "There is no room for this on its disk.",
    ["fs.unpack", "fs.write"],
  ],
  ["no more once its name is refused", nameRefusedText, ["fs.unpack"]],
])("a photo goes to a device %s", async (_way, refusal, ways) => {
  device.socket.terminate();
  const used: string[] = [];
  device = await openTestDisk(service.url, hello, folder, (methods) => ({
    "fs.unpack": (params, context) => {
      used.push("fs.unpack");
      // The message travels back to the service, where `askComputer` and `putInPlace` decide by
      // it: a status of 422 leads to one whole `fs.write`, a refused name is a 400 and ends the
      // upload.
      if (refusal) throw new Error(refusal);
      return methods["fs.unpack"]?.(params, context);
    },
    "fs.write": (params, context) => {
      used.push("fs.write");
      return methods["fs.write"]?.(params, context);
    },
  }));
  const form = new FormData();
  for (const [name, value] of Object.entries({ containerId: "mount", path: "docs/new/a.jpg" })) {
    form.append(name, value);
  }
  // 2,097,157 bytes are more than the 2 ** 20 from which files go in pieces, and few enough to fit
  // into one message when pieces are refused.
  const photo = Buffer.alloc(2 ** 21 + 5, "photo");
  form.append("file", new File([photo], "a.jpg"));
  const route = `POST /spaces/${anna.spaceId}/drive/upload`;
  const { status } = await ask(service.url, route, form, anna.token);
  // Later pieces don't matter here. Sent in pieces, there are at least two calls, as an empty last
  // one closes the tree. After a refused name there is just one, because the first piece is
  // awaited before others are sent.
  expect(used.slice(0, 2)).toEqual(ways);
  if (refusal === nameRefusedText) return expect(status).toBe(400);
  const place = join(folder, "work/docs/new/a.jpg");
  expect([status, readFileSync(place).equals(photo)]).toEqual([200, true]);
});

test("a photo for a disk that is silent holds up others for half a minute", async () => {
  device.socket.terminate();
  // Whatever the service asks, the device takes the question and never answers.
  const silent = vi.fn(() => new Promise<never>(() => {}));
  device = await openTestDisk(service.url, hello, folder, (methods) =>
    Object.fromEntries(Object.keys(methods).map((name) => [name, silent])),
  );
  const form = new FormData();
  for (const [name, value] of Object.entries({ containerId: "mount", path: "a.jpg" })) {
    form.append(name, value);
  }
  form.append("file", new File([Buffer.alloc(2 ** 21)], "a.jpg"));
  const route = `POST /spaces/${anna.spaceId}/drive/upload`;
  const answer = ask(service.url, route, form, anna.token);
  // The clock may move only once a question is on its way, as a timeout that hasn't begun wouldn't
  // run out.
  await vi.waitFor(() => expect(silent).toHaveBeenCalled());
  // This ends the upload because `putInPlace` asks for the folder first, with the usual timeout.
  // The pieces themselves would be waited for up to an hour.
  service.clock.advance(30_000);
  expect((await answer).status).toBe(504);
});

test("a search in the files of a space finds lines on devices, and names those that are away", async () => {
  // Quotes, a variable and a semicolon would change the meaning of a shell command, so a match
  // shows that the text was searched for literally.
  const query = 'it\'s $HOME; "so"';
  writeFileSync(join(folder, "work/docs/deep/b.txt"), `one\n${query}`);
  // This lies beside the mounted folder, so it must not be among the matches.
  writeFileSync(join(folder, "beside.txt"), query);
  const search = async (headers = {}) =>
    (await get(`fs/search?mode=content&query=${encodeURIComponent(query)}`, headers)).json();
  expect(await search()).toEqual({
    contentMatches: [{ containerId: "mount", path: "docs/deep/b.txt", line: 2, snippet: query }],
    unsearched: [],
  });
  const unsearched = (isOffline: boolean) => {
    return { contentMatches: [], unsearched: [{ containerId: "mount", isOffline }] };
  };
  // Whoever may not reach the device still gets an answer. The folder is named as unsearched, but
  // not as offline, since the device is connected.
  expect(await search({ "X-Forwarded-For": "10.0.0.9" })).toEqual(unsearched(false));
  const computersToken = await computersTokenFor(service.url, anna);
  expect(await search({ Authorization: `Bearer ${computersToken}` })).toEqual(unsearched(false));
  device.socket.terminate();
  await vi.waitFor(async () => expect(await search()).toEqual(unsearched(true)));

  device = await openTestComputer(service.url, hello);
  const asker = new AbortController();
  const asked = get("fs/search?mode=content&query=x", {}, asker.signal);
  const heard = (message: object) =>
    vi.waitFor(() => expect(device.received).toContainEqual(expect.objectContaining(message)));
  // The search has to have reached the device before it is aborted, or there would be nothing to
  // cancel there.
  await heard({ method: "fs.search" });
  asker.abort();
  await expect(asked).rejects.toThrow();
  // Giving up the request is passed on, so that the device can stop searching.
  await heard({ type: "rpc-cancel" });
});

test("the space hears what changes in a folder that was listed", async () => {
  const stream = await get(`broadcast/subscribe?token=${anna.token}`);
  const reader = stream.body?.pipeThrough(new TextDecoderStream()).getReader();
  let heard = "";
  // Collects the stream in the background until it ends or breaks. Awaiting it here would hold up
  // the test, as the stream stays open.
  void (async () => {
    for (;;) {
      const { value, done } = (await reader?.read().catch(() => null)) ?? { done: true };
      if (done) return;
      heard += value;
    }
  })();
  // Listing has the service follow the folder, and the events sent below count on that.
  await get("fs?containerId=mount");
  const parentDirPath = join(folder, "work/docs");
  // Both events say "modify". What lies on the disk decides: `a.txt` is there and comes as added
  // with its size, `gone.txt` is not and comes as deleted.
  for (const name of ["a.txt", "gone.txt"]) {
    const event = { path: join(parentDirPath, name), parentDirPath, type: "modify" } as const;
    device.send({ type: "watch-event", watchId: "mount", event });
  }
  await vi.waitFor(() => expect(heard).toContain("file:content-changed"), 5_000);
  const [, changes] = /event: fs:changes\ndata: (.*)/.exec(heard) ?? [];
  // The data is a JSON string that holds JSON itself, hence the two parses. Without a match the
  // empty text makes the parse throw, and the test fails.
  expect(JSON.parse(JSON.parse(changes ?? ""))).toMatchObject({
    containerId: "mount",
    path: "docs",
    added: [{ name: "a.txt", type: "file", size: 10 }],
    deleted: ["gone.txt"],
  });

  // Text with n such events splits into n + 1 parts.
  const invalidations = () => heard.split("event: fs:invalidate").length - 1;
  const resync = (item: string) =>
    ask(
      service.url,
      `POST /spaces/${anna.spaceId}/drive/mounts/${item}/index`,
      { files: [] },
      anna.token,
    );
  expect([(await resync("mount")).status, (await resync("gone")).status]).toEqual([200, 404]);
  // The resync of an unknown item must not add to the count.
  await vi.waitFor(() => expect(invalidations()).toBe(1));

  // Meanwhile anything may have changed.
  await openTestComputer(service.url, hello);
  // The count goes on from before: one from the resync and one from the device connecting again.
  await vi.waitFor(() => expect(invalidations()).toBe(2));
});
