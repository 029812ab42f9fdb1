/*
 * Builds a data folder of the size that a group has after a year, in two stages. A running service
 * first creates the accounts, the device and the drive; once it has stopped, this process opens
 * the same database and writes the bulk of the rows itself. Last, the sync streams are evaluated
 * under shifted clocks, which has to follow the rows because it works on what they hold. The ids
 * handed back lead a benchmark to the first user's data.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { systemClock } from "#platform/service/clock.ts";
import { registerDevice } from "#platform/service/computers/testing.ts";
import { ensureMainThread } from "#platform/service/conversation/rows/main-thread.ts";
import { Database } from "#platform/service/database.ts";
import { Callers } from "#platform/service/sync/callers.ts";
import { type Bucket, SyncStreams } from "#platform/service/sync/streams.ts";
import { SyncedRows } from "#platform/service/sync/synced-rows.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { streamHeads } from "#shared/sync/definitions/heads.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { startService } from "../../helpers/service-process.ts";

const people = 8;
const messageCount = 50_000;
const runCount = 110_000;
const fileCount = 20_000;
const filesInFolder = 100;

const dayMs = 86_400_000;
const yearMs = 365 * dayMs;

/**
 * Everything but `users` belongs to `users[0]`. The order of `users` matters as well: the streams
 * of the first four are evaluated up to now, those of the last four only as of half a year ago.
 */
export interface Year {
  users: TestUser[];
  /** The main chat of the first user, which has half of all messages. */
  threadId: string;
  /** The first user's device, on which the apps run. */
  computer: { id: string; machineToken: string };
  /** A folder of that device, which is connected as this item of the drive. */
  mount: { id: string; folder: string };
}

/** Leaves in an empty data folder what eight people have after a year in one space. */
export async function makeYear(data: string): Promise<Year> {
  const service = await startService({ data });
  const [first, ...others] = Array.from({ length: people }, (_, number) => `person-${number}`);
  const users = [await signIn(service.url, String(first))];
  const { spaceId } = users[0] as TestUser;
  for (const name of others) {
    const email = `${name}@test.example`;
    // This request names the first user's space before the person signs in. The answer to the
    // sign-in then tells the space under which the person's messages are written.
    await ask(service.url, "POST /dev/spaces", { email, spaceId });
    users.push(await signIn(service.url, name));
  }
  const computer = await registerDevice(service.url, users[0] as TestUser);
  const drive: { folder: string }[] = (await ask(service.url, "GET /dev/drive")).body;
  // The service has to be down before its database is opened below, so that only one process
  // writes to it.
  await service.stop();

  // 20,000 files make 200 folders of 100. File 250 goes into `folder 2`, which was made when file
  // 200 came, the first one with no remainder.
  for (let number = 0; number < fileCount; number++) {
    const folder = join(String(drive[0]?.folder), `folder ${Math.floor(number / filesInFolder)}`);
    if (number % filesInFolder === 0) mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `file ${number}.txt`), `This is file ${number}.\n`);
  }

  // The id is chosen here because both the row and the returned `Year` need it. The folder is
  // created empty, and its path is what the row names as `mount_path`.
  const mount = { id: randomUUID(), folder: join(data, "device", "work") };
  mkdirSync(mount.folder, { recursive: true });
  const database = new Database(join(data, "service.db"));
  const rows = new SyncedRows(database);
  const threadIds = database.transaction(() => {
    addRuns(rows, spaceId, computer.id);
    rows.write("drive_items", mount.id, {
      space_id: spaceId,
      type: "mount",
      name: "Work",
      path: "Work",
      computer_id: computer.id,
      mount_path: mount.folder,
    });
    return users.map((user, place) => {
      // The first user gets 50,000 / 2 = 25,000 messages. The other seven share the second half,
      // which is about 3,571 for each.
      const count = messageCount / (place === 0 ? 2 : 2 * others.length);
      return addMessages(database, rows, user, count);
    });
  });
  // What their devices had got by the middle of the year, and those of half of them by now.
  for (const [leftMs, followers] of [
    [yearMs / 2, users],
    [0, users.slice(0, people / 2)],
  ] as const) {
    // With half a year left, the streams take the time to be the middle of the year; with 0 they
    // take it to be now. The earlier pass has to come first, as the later one continues from it
    // for four of the users.
    const clock = { now: () => Date.now() - leftMs };
    const streams = new SyncStreams(database, rows, new Callers(database, rows), clock);
    for (const { userId } of followers) {
      const bucket = streams.open(userId, streamHeads.spaceData.name, {}) as Bucket;
      // `Array.from` runs the evaluation to its end within the transaction. The list itself is
      // dropped, for only what the evaluation leaves in the database matters.
      database.transaction(() => Array.from(streams.evaluate(bucket)));
    }
  }
  database.close();
  return { users, threadId: String(threadIds[0]), computer, mount };
}

/** Each reply takes some work, of which a page shows no more than the names. */
function addMessages(
  database: Database,
  rows: SyncedRows,
  { spaceId: space_id, userId: user_id }: TestUser,
  count: number,
): string {
  const [agent] = database.all("SELECT id FROM agents WHERE space_id = ?", [space_id]);
  const owner = { spaceId: space_id, userId: user_id };
  const thread_id = ensureMainThread(
    { clock: systemClock, database, rows },
    owner,
    String(agent?.id),
  );
  const messages: SqlRow[] = [];
  const segments: SqlRow[] = [];
  // Collects one message with its segments in memory; nothing is written until all turns are made.
  // The length of `messages` serves as the counter, so calls must come in the order of the
  // conversation.
  const add = (role: string, parts: [type: string, content: object][]) => {
    // Counted from 1, so messages 1 and 2 are turn 1, and message 3 begins turn 2. The time
    // follows the same counter: the first message is a year old, and number 12,501 of 25,000 is
    // half a year old.
    const global_message_order = messages.length + 1;
    const shared = {
      thread_id,
      space_id,
      user_id,
      turn_order: Math.ceil(global_message_order / 2),
      created_at: Math.round(Date.now() - yearMs * (1 - messages.length / count)),
    };
    const id = randomUUID();
    const segment_count = parts.length;
    messages.push({ ...shared, id, role, global_message_order, segment_count });
    for (const [order, [type, content]] of parts.entries()) {
      const segment = { id: randomUUID(), message_id: id, type, order, is_recent: 1 };
      segments.push({ ...shared, ...segment, content: JSON.stringify(content) });
    }
    return id;
  };
  for (let turn = 1; turn <= count / 2; turn++) {
    add("user", [["text", { text: `What stands in file ${turn}?` }]]);
    // Three calls with about 1,900 characters of result each, then a text, make four segments for
    // a reply. With the question that is five for a turn, or 62,500 for the first user's 12,500
    // turns.
    const work = ["list", "read", "search"].map((action): [string, object] => {
      const content = `${action} ${turn}: ${"a line of the file\n".repeat(100)}`;
      const input = { action, path: `file ${turn}.txt` };
      return ["tool_call", { toolCallId: randomUUID(), name: "fs", input, result: { content } }];
    });
    const text = `**Answer ${turn}.** ${"It says what it has always said. ".repeat(20)}`;
    add("assistant", [...work, ["text", { text }]]);
  }
  // Messages go in ahead of the segments that carry their ids.
  rows.insertAll("messages", messages);
  rows.insertAll("segments", segments);
  rows.write("threads", thread_id, {
    oldest_turn_order: 1,
    newest_turn_order: count / 2,
    last_message_at: Date.now(),
  });
  return thread_id;
}

/** Of an app whose process runs every five minutes, as rows were before their output had a place of its own. */
function addRuns(rows: SyncedRows, space_id: string, computer_id: string) {
  const drive_item_id = randomUUID();
  // One id ties the two tables together: it is the key of the `app_runtimes` row and the
  // `fly_machine_id` of each run.
  const componentId = randomUUID();
  const now = Date.now();
  rows.write("drive_items", drive_item_id, {
    space_id,
    type: "app",
    name: "Report",
    path: "Report",
    created_at: now - yearMs,
    updated_at: now - yearMs,
  });
  rows.write("app_runtimes", componentId, { space_id, drive_item_id, computer_id });
  const lines = Array.from({ length: 10 }, (_, line) => {
    return { timestamp: now, stream: "stdout", text: `Line ${line} of what the process has told.` };
  });
  // Serialised once, outside the loop, and shared by all runs instead of being built 110,000
  // times.
  const output = JSON.stringify(lines);
  const runs = Array.from({ length: runCount }, (_, number) => {
    // A year divided by 110,000 is about 287 seconds, a little under five minutes. A run lasts 5
    // seconds, so none overlaps the next.
    const started_at = Math.round(now - yearMs * (1 - number / runCount));
    return {
      id: randomUUID(),
      space_id,
      drive_item_id,
      fly_machine_id: componentId,
      started_at,
      finished_at: started_at + 5_000,
      duration: 5_000,
      exit_code: 0,
      status: "success",
      triggered_by: "schedule",
      output,
    };
  });
  const atOnce = 10_000;
  // 110,000 runs make eleven calls. `slice` would simply give a shorter last batch if the count
  // were no multiple of 10,000.
  for (let from = 0; from < runCount; from += atOnce) {
    rows.insertAll("process_runs", runs.slice(from, from + atOnce));
  }
}

// By hand: `node --import tsx tests/bench/meters/year-of-data.ts <folder>`
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { users } = await makeYear(String(process.argv[2]));
  console.log(users.map(({ email }) => email).join("\n"));
  process.exit();
}
