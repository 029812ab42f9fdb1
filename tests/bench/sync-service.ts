import { Database } from "#platform/service/database.ts";
import { Callers } from "#platform/service/sync/callers.ts";
import { type Bucket, SyncStreams } from "#platform/service/sync/streams.ts";
import { SyncedRows } from "#platform/service/sync/synced-rows.ts";
import { syncStreams } from "#shared/sync/streams.ts";
import type { Figure } from "./bench.ts";

const rounds = 300;

/** Whether a change costs the service the same for a long thread and a full client as for small ones. */
export function measureSyncService(): Figure[] {
  const services = [20, 10_000].map(serviceWith);
  const totals = services.map(() => 0);
  // In turns, so that whatever else the machine does hits both.
  for (let round = 0; round < rounds; round++) {
    for (const [index, { change }] of services.entries()) {
      const startedAt = performance.now();
      change();
      totals[index] = (totals[index] ?? 0) + performance.now() - startedAt;
    }
  }
  for (const { database } of services) database.close();
  const [few, many] = totals as [number, number];
  return [
    { name: "A change among 10,000 messages to one among 20", value: many / few, limit: 1.3 },
  ];
}

/** So many messages and drive items, and a client that follows the drive and the thread's last page. */
function serviceWith(size: number) {
  const database = new Database(":memory:");
  const rows = new SyncedRows(database);
  const streams = new SyncStreams(database, rows, new Callers(database, rows), Date);
  const owner = { space_id: "s", user_id: "u", thread_id: "t" };
  const write = (number: number) => {
    const ofTurn = { ...owner, turn_order: Math.floor(number / 2) + 1 };
    rows.write("messages", `${number}`, ofTurn);
    rows.write("segments", `${number}`, { ...ofTurn, message_id: `${number}`, is_recent: 1 });
    rows.write("drive_items", `${number}`, owner);
  };
  database.transaction(() => {
    rows.write("spaces", "s", {});
    rows.write("user_space_memberships", "m", owner);
    for (let number = 0; number < size; number++) write(number);
  });

  const params = { thread_id: "t", root_page: size / 20 - 1 };
  const buckets = syncStreams
    .filter(({ name, autoSubscribe }) => autoSubscribe || name === "thread_detail")
    .map(({ name }) => streams.open("u", name, params) as Bucket);
  const change = () => {
    write(size - 1);
    for (const bucket of buckets) Array.from(streams.evaluate(bucket));
  };
  change();
  return { database, change };
}
