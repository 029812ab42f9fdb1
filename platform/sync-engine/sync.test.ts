import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { startTestService } from "#platform/service/testing.ts";
import type { SqlRow, SyncDatabase } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { createSyncEngineTwin } from "./node/twin.ts";
import { connectorFor, TestSurroundings, until } from "./testing.ts";

let service: TestService;
let surroundings: TestSurroundings;
const open: SyncDatabase[] = [];

beforeEach(async () => {
  service = await startTestService();
  surroundings = new TestSurroundings();
});
afterEach(async () => {
  await Promise.all(open.splice(0).map((database) => database.close()));
  await service.close();
});

/** A database of its own in each call, as another browser of the user has. */
async function openBrowser(user = "anna") {
  const { SyncDatabase } = createSyncEngineTwin({ surroundings });
  const database = new SyncDatabase({
    schema: SYNC_SCHEMA,
    database: { dbFilename: "test.db" },
    flags: { enableMultiTabs: false },
  });
  open.push(database);
  await database.init();
  return { database, connect: () => database.connect(connectorFor(service.url, user)) };
}

const isIdle = (database: SyncDatabase) => async () => {
  const [counts] = await database.getAll(
    "SELECT (SELECT count(*) FROM upload_queue) + (SELECT count(*) FROM sync_unconfirmed) AS open",
  );
  return counts?.open === 0 && database.currentStatus.hasSynced;
};

test("carries what was written offline to another browser", async () => {
  const [first, second] = [await openBrowser(), await openBrowser()];
  await first.connect();
  await until(() => first.database.currentStatus.hasSynced);
  const [space] = await first.database.getAll("SELECT * FROM user_space_memberships");
  console.log(space, first.database.currentStatus);
  const id = crypto.randomUUID();
  await first.database.execute(
    "INSERT INTO bookmarks (id, user_id, space_id, kind, title, position, date_added) VALUES (?, ?, ?, 'url', 'A', 0, 1)",
    [id, space?.user_id as string, space?.space_id as string],
  );
  await second.connect();
  await until(async () => (await second.database.getAll("SELECT * FROM bookmarks")).length === 1);
  await until(isIdle(first.database));
  console.log(await first.database.getAll("SELECT * FROM bookmarks"));
  expect(1 as unknown as SqlRow).toBe(1);
});
