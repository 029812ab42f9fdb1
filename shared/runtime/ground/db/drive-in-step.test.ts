/*
 * Runs two devices against one service and checks that all three end with the same folder tree
 * after changes that collide. A test writes rows straight into a device's database with `change`,
 * then calls `everywhere`, which waits for both devices and compares the service as well. The
 * steps build on each other, so their order matters.
 */
import { expect, test, vi } from "vitest";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import type { SqlValue } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";

type Change = [sql: string, params: SqlValue[]];

/**
 * Takes a single digit, which completes the UUID. Sorting by id therefore sorts by item number.
 */
const idOf = (item: number) => `00000000-0000-4000-8000-00000000000${item}`;

/**
 * The column becomes part of the SQL text, so it has to be a fixed name; value and id are bound as
 * params.
 */
const write = (column: string) => (item: number, value: SqlValue) =>
  [
    `UPDATE drive_items SET ${column} = ?, updated_at = ? WHERE id = ?`,
    [value, Date.now(), idOf(item)],
  ] satisfies Change;
const move = write("path");
const mark = write("deleted_at");

async function openDrives() {
  const { openDevice, remote, service } = await startConversation();
  const devices = await Promise.all([openDevice(), openDevice()]);
  const insert = (item: number, path: string): Change => [
    "INSERT INTO drive_items (id, space_id, path, type) VALUES (?, ?, ?, 'folder')",
    [idOf(item), remote.user.spaceId, path],
  ];
  // The changes of one call share a transaction, as when a folder takes its items along.
  const change = ({ db }: AppRuntime, ...changes: Change[]) =>
    db.writeTransaction(async (transaction) => {
      for (const [sql, params] of changes) await transaction.execute(sql, params);
    });
  // A deleted folder shows its path in parentheses. Places are listed by item number, not by path.
  const sql = `SELECT id, iif(deleted_at IS NULL, path, '(' || path || ')') AS place
    FROM drive_items WHERE type = 'folder' ORDER BY id`;
  const everywhere = async (...places: string[]) => {
    for (const { runtime } of devices) {
      await vi.waitFor(async () => {
        expect((await runtime.db.getAll(sql)).map(({ place }) => place)).toEqual(places);
      }, 10_000);
    }
    // Read once without waiting: by now both devices already show the expected tree.
    expect(service.select(sql).map(({ place }) => place)).toEqual(places);
    service.clock.advance(1);
  };
  const [first, second] = devices.map(({ runtime }) => runtime) as [AppRuntime, AppRuntime];
  return { change, devices, everywhere, first, insert, second };
}

test("devices that change the drive at once end with the same tree as the service", async () => {
  const { change, everywhere, first, insert, second } = await openDrives();
  await change(first, insert(1, "a"), insert(2, "a/in"), insert(3, "b"));
  await everywhere("a", "a/in", "b");
  // The first to arrive has its way.
  await change(first, move(1, "b/a"), move(2, "b/a/in"));
  await everywhere("b/a", "b/a/in", "b");
  // This would put "b" inside its own child "b/a". The tree expected next is the old one, so the
  // move must be undone on the second device too.
  await change(second, move(3, "b/a/b"));
  await everywhere("b/a", "b/a/in", "b");

  await change(first, mark(3, 5), mark(1, 5), mark(2, 5));
  await everywhere("(b/a)", "(b/a/in)", "(b)");
  // The paths of deleted folders are free again: item 4 takes "b" while item 3 keeps the same path
  // in its deleted state.
  await change(second, insert(4, "b"), insert(5, "b/second"));
  await everywhere("(b/a)", "(b/a/in)", "(b)", "b", "b/second");
  await change(second, mark(4, 6), mark(5, 6));
  await everywhere("(b/a)", "(b/a/in)", "(b)", "(b)", "(b/second)");
  // By its path alone, what lay in the other "b" comes along on this device.
  await change(first, ...[3, 1, 2, 5].map((item) => mark(item, null)));
  // Item 5 stays deleted although the first device restored it: it was put into item 4, the second
  // "b", which nobody restored.
  await everywhere("b/a", "b/a/in", "b", "(b)", "(b/second)");
});

test("what a device without a network puts into a folder follows it under its new name", async () => {
  const { change, devices, everywhere, first, insert, second } = await openDrives();
  await change(first, insert(1, "plans"));
  await everywhere("plans");

  let isOffline = true;
  // Only the second device's uploads fail. It still receives changes, which the wait for "ideas"
  // below relies on.
  devices[1]?.intercept.mockImplementation((route) =>
    isOffline && route === "POST /sync" ? new Response("", { status: 503 }) : undefined,
  );
  await change(second, insert(3, "notes"));
  await change(second, insert(4, "notes/second's"));
  await change(second, insert(5, "plans/second's"));
  await change(first, insert(2, "notes"), move(1, "ideas"));
  // The rename has to arrive while the second device's own folders still wait for upload;
  // otherwise nothing would collide.
  await vi.waitFor(async () => {
    const rows = await second.db.getAll("SELECT path FROM drive_items WHERE id = ?", [idOf(1)]);
    expect(rows).toEqual([{ path: "ideas" }]);
  });
  isOffline = false;
  // In item order: the first device's "notes" reached the service earlier and keeps its name, so
  // item 3 becomes "notes 2" and item 4 follows it. Item 5 was put into "plans" and ends in
  // "ideas".
  await everywhere("ideas", "notes", "notes 2", "notes 2/second's", "ideas/second's");
});
