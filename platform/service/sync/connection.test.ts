/*
 * Runs the sync connection against a real service: users upload rows or the service writes them
 * directly, and followers collect what their streams bring. The tests compare the rows that a
 * follower holds, how many were sent, and how they were divided into messages. Messages arrive in
 * their own time, so a test awaits `caughtUp`, `until` or `closed` before it compares. `service`
 * and `anna` are shared variables that are set anew before each test, and the restart test
 * replaces them once more.
 */
import { randomUUID } from "node:crypto";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { closeUnauthorized } from "#shared/sync/protocol.ts";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import type { TestService } from "../contract.ts";
import { startTestService } from "../testing.ts";
import { signIn, type TestFollower, type TestUser } from "./testing.ts";

let service: TestService;
let anna: TestUser;

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterEach(() => service.close());

/**
 * The random id makes two bookmarks with the same title separate rows.
 */
function bookmark({ userId, spaceId }: TestUser, title = "A"): SyncUploadOp {
  const data = { kind: "url", title, position: 0, date_added: 1 };
  const owner = { user_id: userId, space_id: spaceId };
  return { table: "bookmarks", op: "PUT", id: randomUUID(), data: { ...owner, ...data } };
}

/** The root folders, which each user has from the start. */
const roots = 3;

/**
 * Leaves out the root folders, which `sentRows` does count; hence the `roots +` in the sums below.
 */
function bookmarksOf(follower: TestFollower) {
  return follower.rowsOf("bookmarks").filter(({ root_kind }) => !root_kind);
}

test("sends what there is, then each change, and after a break only what has changed", async () => {
  const [first, second] = [bookmark(anna), bookmark(anna)];
  await anna.upload([first, second]);
  const follower = await anna.follow({ bookmarks: {}, user_settings: {} });
  await follower.caughtUp();
  expect(bookmarksOf(follower)).toHaveLength(2);

  await anna.upload([{ table: "bookmarks", op: "DELETE", id: first.id }, bookmark(anna, "B")]);
  await follower.caughtUp();
  expect(bookmarksOf(follower).map(({ title }) => title)).toEqual(["A", "B"]);
  // 3 roots and 2 bookmarks, then B, make 6. The deletion travels as an id under `removes` and
  // counts as no row.
  expect(follower.sentRows).toBe(roots + 3);
  follower.leave();
  await follower.closed;

  await anna.upload([{ table: "bookmarks", op: "PATCH", id: second.id, data: { title: "C" } }]);
  // Taking over from `follower` brings its rows and stream positions along, so B is there without
  // being sent and only the renamed row travels.
  const returned = await anna.follow({ bookmarks: {}, user_settings: {} }, { from: follower });
  await returned.caughtUp();
  expect(bookmarksOf(returned).map(({ title }) => title)).toEqual(["C", "B"]);
  expect(returned.sentRows).toBe(1);
});

test("tells in one message what one request has changed", async () => {
  const follower = await anna.follow({ bookmarks: {}, drive_index: {} });
  await follower.caughtUp();
  const [before, sentBefore] = [follower.changes.length, follower.sentRows];
  const folder = { space_id: anna.spaceId, path: "a", type: "folder" };
  await anna.upload([
    bookmark(anna),
    { table: "drive_items", op: "PUT", id: randomUUID(), data: folder },
    bookmark(anna),
  ]);
  await follower.until(() => follower.sentRows > sentBefore);
  expect(follower.sentRows - sentBefore).toBe(3);
  // The connection yields a turn before it evaluates its streams, so three writes of one request,
  // spread over two streams, end up in one message.
  expect(follower.changes).toHaveLength(before + 1);
});

test("sends a long stream in parts, and a more urgent one before it", async () => {
  await anna.upload(Array.from({ length: 2_500 }, () => bookmark(anna)));
  const follower = await anna.follow({});
  const ask = (key: number, name: string, priority: number) =>
    follower.say({
      type: "subscribe",
      stream: { key, name, params: {}, priority, position: null },
    });
  ask(0, "bookmarks", 2);
  ask(1, "space_info", 1);
  await follower.caughtUp();
  const parts = follower.changes.flatMap(({ streams }) =>
    streams.map(({ key, puts, synced }) => [key, puts[0]?.rows.length, synced]),
  );
  // A message has room for 1,000 rows. `space_info` goes first by its priority, although it was
  // asked for last, and takes 1, which leaves 999 for the bookmarks. Of their 2,503 rows 1,504
  // remain: 1,000 fill the second message and 504 the last, which alone says that the stream is
  // complete.
  expect(parts).toEqual([
    [1, 1, true],
    [0, 999, false],
    [0, 1_000, false],
    [0, roots + 501, true],
  ]);
});

test("sends few long rows at once", async () => {
  await anna.upload(Array.from({ length: 4 }, () => bookmark(anna, "A".repeat(600_000))));
  const follower = await anna.follow({ bookmarks: {} });
  await follower.caughtUp();
  const parts = follower.changes.map(({ streams }) => streams[0]?.puts[0]?.rows.length);
  // A row takes up its length divided by 1,000, and at least 1. The roots and one long row fill
  // some 603 of the 1,000, so a second long row still gets in and uses up the room. The other two
  // fill the next message, and as no room is left there either, a message without rows follows to
  // say `synced`; the slice leaves it out.
  expect(parts.slice(0, 2)).toEqual([roots + 2, 2]);
});

test("takes rows back with a membership, and gives them again with it", async () => {
  const ben = await signIn(service.url, "ben");
  const membership = randomUUID();
  const join = () =>
    service.writeRow("user_space_memberships", membership, {
      user_id: ben.userId,
      space_id: anna.spaceId,
    });
  await anna.upload([
    { table: "agents", op: "PUT", id: randomUUID(), data: { ...agent, space_id: anna.spaceId } },
  ]);
  const follower = await ben.follow({ space_data: {}, space_info: {} });
  const helpers = () => follower.rowsOf("space_data").filter(({ name }) => name === agent.name);
  await follower.caughtUp();
  expect(helpers()).toEqual([]);

  // The agent was uploaded before and does not change here, so it is the membership alone that
  // must bring it into Ben's stream.
  join();
  await follower.caughtUp();
  expect(helpers()).toMatchObject([agent]);
  expect(follower.rowsOf("space_info")).toHaveLength(2);

  service.writeRow("user_space_memberships", membership, null);
  await follower.caughtUp();
  expect(helpers()).toEqual([]);
  expect(follower.rowsOf("space_info")).toMatchObject([{ id: ben.spaceId }]);
});

/**
 * May stand below the test that uses it, because test bodies run only after the whole module has
 * been evaluated.
 */
const agent = { name: "Helper", instructions: "Help." };

test("shows nobody the rows of others, whatever parameters he names", async () => {
  const [thread, item] = [randomUUID(), randomUUID()];
  const owner = { user_id: anna.userId, space_id: anna.spaceId };
  const uploads: SyncUploadOp[] = [
    bookmark(anna),
    { table: "threads", op: "PUT", id: thread, data: { ...owner, title: "T", agent_id: "a" } },
    { table: "drive_items", op: "PUT", id: item, data: { ...owner, path: "a", type: "folder" } },
  ];
  await anna.upload(uploads, "annas-database:1");
  // Written by the service and not uploaded, so it counts in `thread_detail` but not among the 3
  // of `uploaded_rows`.
  service.writeRow("messages", randomUUID(), { ...owner, thread_id: thread, turn_order: 1 });

  const streams = {
    bookmarks: {},
    drive_index: {},
    drive_item_by_id: { id: item },
    thread_meta: { thread_id: thread },
    thread_detail: { thread_id: thread, root_page: 0 },
    uploaded_rows: {},
  };
  const counts = [];
  for (const user of [anna, await signIn(service.url, "ben")]) {
    // Ben names Anna's database id too, which the connection passes on as the parameter of
    // `uploaded_rows`; it must not be enough to see her rows.
    const follower = await user.follow(streams, { databaseId: "annas-database" });
    await follower.caughtUp();
    counts.push(Object.keys(streams).map((name) => follower.rowsOf(name).length));
  }
  expect(counts).toEqual([
    [roots + 1, 2, 1, 1, 1, 3],
    [roots, 1, 0, 0, 0, 0],
  ]);
});

test("leaves an uploaded row with its database for 4 hours", async () => {
  const message: SyncUploadOp = {
    table: "messages",
    op: "PUT",
    id: randomUUID(),
    data: { user_id: anna.userId, space_id: anna.spaceId, thread_id: randomUUID(), role: "user" },
  };
  await anna.upload([message], "test-database:1");
  const counts = [];
  // The steps add up: the looks are at 0, 239 and 240 minutes, just before and exactly at the 4
  // hours. Each needs a new token, since one from the start would have run out.
  for (const minutes of [0, 239, 1]) {
    service.clock.time += minutes * 60_000;
    const { token } = await signIn(service.url, "anna");
    const follower = await anna.follow({ uploaded_rows: {} }, { token });
    await follower.caughtUp();
    counts.push(follower.rowsOf("uploaded_rows").length);
  }
  expect(counts).toEqual([1, 1, 0]);
});

test("begins anew for a client that comes from another data folder", async () => {
  const follower = await anna.follow({ bookmarks: {} });
  await follower.caughtUp();
  const other = await startTestService();
  const annaThere = await signIn(other.url, "anna");
  await annaThere.upload([bookmark(annaThere)]);
  const moved = await annaThere.follow({ bookmarks: {} }, { from: follower });
  await moved.caughtUp();
  // A position names the database that gave it. This one names another, so the stream starts from
  // 0 and `reset` tells the client to drop the rows it brought.
  expect(moved.changes[0]?.streams).toMatchObject([{ reset: true, synced: true }]);
  expect(bookmarksOf(moved)).toHaveLength(1);
  await other.close();
});

test("goes on after a restart, and begins anew after a backup was restored", async () => {
  const folder = mkdtempSync(join(tmpdir(), "backup-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [file, backup] = [join(folder, "service.db"), join(folder, "backup.db")];
  // Closes the service before `prepare` exchanges its files, so that no open database has them
  // replaced underneath. Port 0 lets the system pick a free one; later restarts reuse it, because
  // `anna` keeps the address she signed in at.
  const restart = async (port = 0, prepare = () => {}) => {
    await service.close();
    prepare();
    service = await startTestService({ file, port });
    service.clock.time = Date.now();
    return Number(new URL(service.url).port);
  };
  const port = await restart();
  anna = await signIn(service.url, "anna");
  const follow = async (from?: TestFollower) => {
    const follower = await anna.follow({ bookmarks: {} }, { from });
    await follower.caughtUp();
    return follower;
  };
  await anna.upload([bookmark(anna, "A")]);
  const first = await follow();
  // As whoever copies the files of a running service.
  for (const end of ["", "-wal"]) cpSync(file + end, backup + end);
  // B is written after the copy, so only the running database knows it. The `-wal` file had to be
  // copied too, as SQLite may keep committed changes there that are not yet in the main file.
  await anna.upload([bookmark(anna, "B")]);
  await first.caughtUp();

  await restart(port);
  const second = await follow(first);
  // Nothing is sent again, as the positions outlast a restart on the same file; both rows come
  // from `first`.
  expect([second.sentRows, bookmarksOf(second).length]).toEqual([0, 2]);

  await restart(port, () => {
    for (const end of ["", "-wal"]) cpSync(backup + end, file + end);
  });
  // Both followers hold B and a position from after the backup. Going on from there would leave
  // them with a row that the service no longer has.
  for (const before of [first, second]) {
    expect(bookmarksOf(await follow(before)).map(({ title }) => title)).toEqual(["A"]);
  }
});

test("refuses a stream that there is not, or that lacks a parameter", async () => {
  const follower = await anna.follow({ nothing: {}, thread_detail: { thread_id: "a" } });
  // Neither stream is followed, so there are no rows to wait for, only the two refusals. The keys
  // follow the order in which the streams are named.
  await follower.until(() => follower.messages.length === 2);
  expect(follower.messages).toEqual([
    { type: "refused", key: 0, message: "There is no stream nothing." },
    { type: "refused", key: 1, message: "The stream thread_detail needs root_page." },
  ]);
});

test("ends a connection whose token is false or has run out, unless a newer one came", async () => {
  const refused = await anna.follow({ bookmarks: {} }, { token: `${anna.token}x` });
  expect(await refused.closed).toBe(closeUnauthorized);

  const [renewed, forgotten] = [await anna.follow({}), await anna.follow({ bookmarks: {} })];
  await forgotten.caughtUp();
  // The second token is issued at minute 14, while the first ones still hold. At minute 15 those
  // have run out, and only `renewed` has a newer one.
  service.clock.time += 14 * 60_000;
  const { token } = await signIn(service.url, "anna");
  renewed.say({ type: "token", token });
  await renewed.caughtUp();
  service.clock.time += 60_000;
  // Expiry is checked when a connection is about to send, so this write brings it to light.
  // `forgotten` is closed before the row goes out and stays at its 3 roots.
  service.writeRow("bookmarks", randomUUID(), { user_id: anna.userId, space_id: anna.spaceId });
  expect(await forgotten.closed).toBe(closeUnauthorized);
  expect(forgotten.sentRows).toBe(roots);
  await renewed.caughtUp();
});
