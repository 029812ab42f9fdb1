/*
 * Runs a service on a database file and lets four clients of two users follow the same streams,
 * while 250 random steps write rows, change memberships, break connections and restart the
 * service. One seeded generator picks steps, users and values in turn, so each run makes the same
 * choices. At the end, what each client has gathered must equal what a fresh follower with the
 * same database id gets after the stored buckets were deleted.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import { Database } from "../database.ts";
import { startTestService } from "../testing.ts";
import { signIn, type TestFollower } from "./testing.ts";

const streams = {
  bookmarks: {},
  drive_index: {},
  space_data: {},
  space_info: {},
  uploaded_rows: {},
  thread_detail: { thread_id: "t", root_page: 0 },
};

/** The same numbers in each run, from 0 to below `limit`. */
function seededRandom(seed: number) {
  let state = seed;
  return (limit: number) => {
    // `Math.imul` keeps the low 32 bits exact, and `>>> 0` makes them unsigned, as a negative
    // state would give negative indexes. Seed 7 leads to 1,025,555,898, about 0.239 of 2 ** 32, so
    // the first `random(100)` is 23 and the first step a write.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/**
 * The same table and number give the same id, so the small ranges drawn below let later writes
 * meet the rows of earlier ones.
 */
function idOf(table: string, number: number): string {
  return deterministicUuid(table, `${number}`);
}

// Each write waits for the disk, which others may be using.
const options = { timeout: 60_000 };

test("keeps clients in step through breaks, restarts and new spaces", options, async () => {
  const folder = mkdtempSync(join(tmpdir(), "in-step-"));
  const file = join(folder, "service.db");
  const random = seededRandom(7);
  let service = await startTestService({ file });
  // Restarts take this port again, since the users keep the URL with which they signed in.
  const port = Number(new URL(service.url).port);
  const users = await Promise.all(["anna", "ben"].map((name) => signIn(service.url, name)));
  const user = () => users[random(users.length)] as (typeof users)[number];
  const clients = users.flatMap((owner) =>
    [0, 1].map((nth) => ({ owner, databaseId: `${owner.userId}${nth}` })),
  );
  const follow = (at: number, from?: TestFollower) => {
    const { owner, databaseId } = clients[at] as (typeof clients)[number];
    return owner.follow(streams, { databaseId, from });
  };
  const followers = await Promise.all(clients.map((_, at) => follow(at)));

  const write = async () => {
    const owner = user();
    // Drawn apart from the owner, so that users also try to write into each other's space.
    const space_id = user().spaceId;
    const ops = Array.from({ length: 1 + random(4) }, (): SyncUploadOp => {
      const table = ["bookmarks", "drive_items", "agents"][random(3)] as string;
      const id = idOf(table, random(12));
      const name = `${random(1_000)}`;
      const required = {
        kind: "url",
        position: 0,
        date_added: 1,
        type: "folder",
        instructions: "-",
      };
      const data = { ...required, user_id: owner.userId, space_id, title: name, path: name, name };
      const op = (["PUT", "PUT", "PATCH", "DELETE"] as const)[random(4)] as SyncUploadOp["op"];
      return op === "DELETE" ? { table, op, id } : { table, op, id, data };
    });
    // What precedes the colon has the form of a `databaseId`, that of one of the owner's two
    // clients.
    await owner.upload(ops, `${owner.userId}${random(2)}:${random(1e9)}`);
  };
  const writeMessage = () => {
    const { userId, spaceId } = user();
    const values = { thread_id: "t", user_id: userId, space_id: spaceId, turn_order: random(20) };
    service.writeRow("messages", idOf("messages", random(6)), random(4) ? values : null);
  };
  const changeMembership = () => {
    const [member, { spaceId }] = [user(), user()];
    const id = idOf("user_space_memberships", random(3));
    const values = { user_id: member.userId, space_id: spaceId };
    service.writeRow("user_space_memberships", id, random(2) ? values : null);
  };
  const reconnect = async (at: number) => {
    const follower = followers[at] as TestFollower;
    follower.leave();
    // The old connection has to be over before its follower is handed on, or it could still
    // change.
    await follower.closed;
    followers[at] = await follow(at, follower);
  };
  const restart = async () => {
    await service.close();
    service = await startTestService({ file, port });
    for (const at of followers.keys()) await reconnect(at);
  };

  for (let step = 0; step < 250; step++) {
    const choice = random(100);
    if (choice < 60) await write();
    else if (choice < 80) writeMessage();
    else if (choice < 90) changeMembership();
    else if (choice < 98) await reconnect(random(followers.length));
    else await restart();
  }

  const held = followers.map((follower) => follower.caughtUp().then(() => contentOf(follower)));
  // Guards against a comparison of clients that all hold next to nothing.
  expect((await Promise.all(held)).flat().length).toBeGreaterThan(50);

  // A service that remembers nothing of what it has sent has to find the same rows.
  await service.close();
  // The file is opened only between two runs of the service. New buckets have no `spaces` yet, so
  // each is evaluated from all rows instead of from the latest changes.
  const database = new Database(file);
  database.exec("DELETE FROM bucket_rows; DELETE FROM buckets");
  database.close();
  service = await startTestService({ file, port });
  for (const at of clients.keys()) {
    const fresh = await follow(at);
    await fresh.caughtUp();
    expect(await held[at]).toEqual(contentOf(fresh));
  }
  await service.close();
  rmSync(folder, { recursive: true });
});

function contentOf(follower: TestFollower): string[] {
  // Sorted, because rows arrive in another order after many changes than in one go.
  return Object.keys(streams)
    .flatMap((name) => follower.rowsOf(name).map((row) => `${name} ${JSON.stringify(row)}`))
    .sort();
}
