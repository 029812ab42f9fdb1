/*
 * Runs a whole test service on a real folder, changes that folder with Node's own file functions
 * or through the service's routes, and compares the events that come over the broadcast stream. A
 * test subscribes with listen(), which sorts events by container name into two shared lists, and
 * makes the service follow a directory by listing it or reading a file in it. expectHeard() waits
 * for the one list to match, then empties it and moves the service's clock on, so that the next
 * step starts from nothing. The service and both lists are new for each test.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { EventSourceParserStream } from "eventsource-parser/stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FsChanges, FsMove } from "#shared/types/realtime.ts";
import type { TestService } from "../contract.ts";
import { TestThread } from "../conversation/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let containerId: string;
let folder: string;
/** Names of events and what they are about, in the order of their coming. */
let heard: string[];
/** The same of the container under the name that older links have for it. */
let heardOfMain: string[];

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
  [{ containerId, folder }] = (await ask(service.url, "GET /dev/drive")).body;
  [heard, heardOfMain] = [[], []];
});
afterEach(() => service.close());

/**
 * The empty path is the root of the container. Tests call this less for the answer than for its
 * effect: from then on the directory is followed.
 */
const list = (path = "") =>
  ask(
    service.url,
    `GET /spaces/${anna.spaceId}/fs?${new URLSearchParams({ containerId, path })}`,
    null,
    anna.token,
  );

/**
 * Resolves once the subscription is answered, while the loop below goes on reading without being
 * awaited. When the service closes after the test, the stream may break, and the empty catch keeps
 * that from failing the run.
 */
async function listen() {
  const address = `${service.url}/spaces/${anna.spaceId}/broadcast/subscribe?token=${anna.token}`;
  const events = (await fetch(address)).body
    ?.pipeThrough(new TextDecoderStream())
    .pipeThrough(new EventSourceParserStream());
  void (async () => {
    for await (const { event, data } of events ?? []) {
      // The data of an event is a JSON string that itself holds JSON, so it is parsed twice.
      const payload = JSON.parse(JSON.parse(data));
      // A move names its container within "from", other events name it at the top.
      const isByOldName = (payload.from ?? payload).containerId === "main";
      // Keeps "fs:" and "file:" events and drops what else the space broadcasts.
      if (event?.startsWith("f")) (isByOldName ? heardOfMain : heard).push(textOf(event, payload));
    }
  })().catch(() => {});
}

function textOf(
  event: string,
  { path, added = [], deleted = [], from, to }: FsChanges & Partial<FsMove>,
): string {
  if (from && to) return [event, from.path, to.path].join(" ");
  const names = [...added.map(({ name }) => `+${name}`), ...deleted.map((name) => `-${name}`)];
  // The root has an empty path, so its events show two spaces, as in "fs:changes  +a.txt". An
  // event without path or names, such as "fs:invalidate", would end in a space but for the trim.
  return [event, path, ...names].join(" ").trim();
}

/** Waits for just these events, in whatever order. */
async function expectHeard(...events: string[]) {
  // Whole sorted lists are compared, so an event too many or one told twice fails as well as a
  // missing one.
  await vi.waitFor(() => expect(heard.toSorted()).toEqual(events.toSorted()), 5_000);
  rest();
}

/** Of directories that have just changed, more is told only after a while. */
function rest() {
  heard.length = 0;
  service.clock.advance(1000);
}

const put = (path: string, text = "") => writeFileSync(join(folder, path), text);

test("what other programs do in a listed directory is told once for a burst", async () => {
  await listen();
  // It has to be there before the listing, or its removal would be no change to what was listed.
  put("old.txt", "a");
  await list();
  // From 10.txt to 59.txt: with two digits throughout, the order by name is also the order by
  // number, which the expected text relies on.
  const names = Array.from({ length: 50 }, (_, index) => `${index + 10}.txt`);
  for (const name of names) put(name);
  rmSync(join(folder, "old.txt"));
  mkdirSync(join(folder, "in"));
  put("in/unlisted.txt");
  // The service pushes the "fs:changes" of a burst before the content events of its files, so with
  // more than 50 events here it is among them.
  await vi.waitFor(() => expect(heard.length).toBeGreaterThan(50), 5_000);
  // One event covers the burst. The file within "in" is missing from it, because that directory
  // was not listed.
  expect(heard.filter((event) => event.startsWith("fs:"))).toEqual([
    `fs:changes  +in ${names.map((name) => `+${name}`).join(" ")} -old.txt`,
  ]);
  rest();

  put("10.txt", "changed");
  await expectHeard("file:content-changed 10.txt");
  // A rename by another program is told as one name added and one deleted, not as "fs:moved", and
  // the content of both paths counts as changed.
  renameSync(join(folder, "10.txt"), join(folder, "ten.txt"));
  await expectHeard(
    "fs:changes  +ten.txt -10.txt",
    "file:content-changed 10.txt",
    "file:content-changed ten.txt",
  );
});

test("a directory is followed through moves, and when it comes anew", async () => {
  mkdirSync(join(folder, "a/b"), { recursive: true });
  put("a/b/old.txt");
  await listen();
  // Following is per directory, so each level has to be listed for its own changes to be told.
  for (const path of ["", "a", "a/b"]) await list(path);
  // Only the root sees a name change here. The two directories below are then made to look again,
  // and find their old paths empty: "a" has lost "b", and "a/b" has lost "old.txt".
  renameSync(join(folder, "a"), join(folder, "z"));
  await expectHeard(
    "fs:changes  +z -a",
    "fs:changes a -b",
    "fs:changes a/b -old.txt",
    "file:content-changed a/b/old.txt",
  );
  // Nothing is listed again: the old paths are still followed, and are picked up when directories
  // appear there.
  mkdirSync(join(folder, "a/b"), { recursive: true });
  put("a/b/new.txt");
  await expectHeard(
    "fs:changes  +a",
    "fs:changes a +b",
    "fs:changes a/b +new.txt",
    "file:content-changed a/b/new.txt",
  );
  put("a/b/newer.txt");
  await expectHeard("fs:changes a/b +newer.txt", "file:content-changed a/b/newer.txt");

  // When the root itself is gone, the service forgets all it followed in the container and sends
  // one "fs:invalidate". Other events may come before it, so the test looks for just that one.
  rmSync(folder, { recursive: true });
  await vi.waitFor(() => expect(heard).toContain("fs:invalidate"), 5_000);
});

test("what a member moves is told with both paths, before anybody could take it for deleted", async () => {
  mkdirSync(join(folder, "a"));
  put("a/old.txt");
  await listen();
  for (const path of ["", "a"]) await list(path);
  const paths = { oldPath: "a", newPath: "b" };
  const route = `POST /spaces/${anna.spaceId}/fs/rename`;
  await ask(service.url, route, { containerId, ...paths }, anna.token);
  await vi.waitFor(() => expect(heard).toHaveLength(4), 5_000);
  // The other events may come in any order, but the move has to be first. It is sent once for each
  // name of the container, so those who know it as "main" hear it too.
  expect([heard[0], heardOfMain[0]]).toEqual(["fs:moved a b", "fs:moved a b"]);
  await expectHeard(
    "fs:moved a b",
    "fs:changes  +b -a",
    "fs:changes a -old.txt",
    "file:content-changed a/old.txt",
  );
});

test("what another program undoes at once is told, since who has asked for it shows it already", async () => {
  put("deleted.txt");
  await listen();
  await list();
  const change = (route: string, body: object) =>
    ask(
      service.url,
      `POST /spaces/${anna.spaceId}/fs/${route}`,
      { containerId, ...body },
      anna.token,
    );
  // Deleted through the service and put back from outside, the file is there before and after, so
  // comparing two listings would show nothing. The service has noted the name as changed, and
  // therefore tells "+deleted.txt". In the same way "created.txt" is told as deleted, though no
  // listing ever had it.
  await change("delete", { path: "deleted.txt" });
  put("deleted.txt");
  await change("create", { path: "created.txt", type: "file" });
  rmSync(join(folder, "created.txt"));
  await vi.waitFor(() => expect(heard).toContain("fs:changes  +deleted.txt -created.txt"), 5_000);
});

test("a file that was read is followed, though its directory was never listed", async () => {
  mkdirSync(join(folder, "in"));
  put("in/a.txt");
  await listen();
  const address = `${service.url}/spaces/${anna.spaceId}/fs/${containerId}/in/a.txt`;
  // This read alone makes the service follow the file. No directory is listed in this test.
  await fetch(`${address}?token=${anna.token}`);
  put("in/a.txt", "changed");
  await expectHeard("file:content-changed in/a.txt");

  // Many programs make a new file when they change one. It is the one that is found when it moves.
  put("new.txt", "changed again");
  // The name "in/a.txt" stays and another file lies behind it, so a content event comes without
  // any "fs:changes".
  renameSync(join(folder, "new.txt"), join(folder, "in/a.txt"));
  await expectHeard("file:content-changed in/a.txt");
  renameSync(join(folder, "in/a.txt"), join(folder, "b.txt"));
  // Asks by the old path, and the answer has to be where the replacing file went.
  const query = new URLSearchParams({ containerId, path: "in/a.txt" });
  const route = `GET /spaces/${anna.spaceId}/fs/moved?${query}`;
  const { body } = await ask(service.url, route, undefined, anna.token);
  expect(body.place).toEqual({ containerId, path: "b.txt" });
});

test("an open file is found where another program has moved it, also once a new one was made of it there", async () => {
  await listen();
  put("letter.md", "Dear");
  const address = `${service.url}/spaces/${anna.spaceId}/fs/${containerId}/letter.md`;
  await (await fetch(`${address}?token=${anna.token}`)).text();
  renameSync(join(folder, "letter.md"), join(folder, "miller.md"));
  // The service has to notice the first move before the file is replaced, so that there are two
  // steps to follow: from "letter.md" to "miller.md", then to the new file of that name.
  await vi.waitFor(() => expect(heard).toContain("file:content-changed miller.md"), 5_000);
  put("edited", "Dear Ms Miller");
  renameSync(join(folder, "edited"), join(folder, "miller.md"));
  const query = new URLSearchParams({ containerId, path: "letter.md" });
  const route = `GET /spaces/${anna.spaceId}/fs/moved?${query}`;
  const { place } = (await ask(service.url, route, undefined, anna.token)).body;
  expect(place?.path).toBe("miller.md");
});

test("what changes before somebody listens is told then", async () => {
  await list();
  put("a.txt");
  // Nobody is subscribed yet, and this second listing already contains "a.txt". It must not use up
  // the news, which is still owed to the first who listens.
  await list();
  await listen();
  await expectHeard("fs:changes  +a.txt", "file:content-changed a.txt");
});

test("the content of the agent's files is told of at once, and no second time", async () => {
  await listen();
  await list();
  const thread = new TestThread(service, anna);
  const write = (path: string) => {
    return { tool: "fs", input: { action: "write", path, content: "a" } };
  };
  // The directory "new" is not listed, so its file is told of by the write itself, while the
  // listed root tells of the new folder.
  await thread.play(write("new/a.txt"));
  await expectHeard("file:content-changed new/a.txt", "fs:changes  +new");
  // This file lies in a listed directory, where both the write and the next look at the directory
  // could tell of its content. Just one event is expected.
  await thread.play(write("b.txt"));
  await expectHeard("file:content-changed b.txt", "fs:changes  +b.txt");
  // This list is not emptied between the steps, so it holds both writes. Directory changes are
  // missing, as they go out under the container's own id alone.
  expect(heardOfMain).toEqual(["file:content-changed new/a.txt", "file:content-changed b.txt"]);
});
