/*
 * Drives DriveItemChanges on a device of the test conversation and compares the folders in its
 * local database with those at the service. openDrive builds this setup and returns helpers that
 * share one map from path to id. A test changes items by id, then calls shows, which holds back
 * the next step until both sides agree and the upload queue is empty.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { startConversation } from "../../../../../tests/helpers/thread-device.ts";
import { RowWarning } from "../tree/row-warning.ts";
import { DriveItemChanges } from "./drive-item-changes.ts";

/** A page in step with the service, whose drive has these folders. Those in brackets are in the trash. */
async function openDrive(...folders: string[]) {
  const { openDevice, remote, service } = await startConversation();
  const device = await openDevice();
  const { runtime } = device;
  const { db, toast } = runtime;
  const warning = new RowWarning(runtime);
  const changes = new DriveItemChanges(runtime, warning);
  const ids = new Map<string, string>();
  // The map keeps the last id for a path, so adding "a" twice hides the first one. A test that
  // needs the older id must read it before the second add.
  const add = async (...paths: string[]) => {
    await db.writeTransaction(async (transaction) => {
      for (const path of paths) {
        const id = crypto.randomUUID();
        ids.set(path, id);
        await transaction.execute(
          "INSERT INTO drive_items (id, space_id, name, path, type) VALUES (?, ?, ?, ?, 'folder')",
          [id, remote.user.spaceId, path.slice(path.lastIndexOf("/") + 1), path],
        );
      }
    });
  };
  // Brackets sort before letters, so trashed folders come first in the expected lists: "(a)",
  // "(a/old)", "b".
  const sql = `SELECT iif(deleted_at IS NULL, path, '(' || path || ')') AS place FROM drive_items
    WHERE type = 'folder' ORDER BY place`;
  const places = (rows: Record<string, unknown>[]) => rows.map(({ place }) => place);
  /** At once here, and in time at the service and here again. */
  const shows = async (...expected: string[]) => {
    // This first read doesn't wait, so a change that became visible only after a round trip would
    // fail here.
    expect(places(await db.getAll(sql))).toEqual(expected);
    await vi.waitFor(() => expect(places(service.select(sql))).toEqual(expected), 5000);
    await vi.waitFor(async () => {
      expect((await db.getAll("SELECT count(*) AS n FROM upload_queue"))[0]?.n).toBe(0);
    }, 5000);
    expect(places(await db.getAll(sql))).toEqual(expected);
    service.clock.advance(1);
  };
  const idsOf = (...paths: string[]) => paths.map((path) => ids.get(path) ?? "");
  await add(...folders);
  await shows(...folders.toSorted());
  return {
    ...device,
    changes,
    add,
    idsOf,
    shows,
    service,
    runtime,
    warning,
    undo: vi.spyOn(toast, "undo"),
    error: vi.spyOn(toast, "error"),
  };
}

test("a folder comes back beside one that has taken its name, each with its own contents", async () => {
  const { add, changes, idsOf, shows, undo } = await openDrive("a", "a/old", "b");
  const first = idsOf("a");
  // Deleting "a" marks "a/old" too, so the second id is skipped as already deleted. The toast
  // therefore names one folder instead of counting two items.
  await changes.delete([...first, ...idsOf("a/old")]);
  await shows("(a)", "(a/old)", "b");
  await add("a", "a/new");
  await changes.delete(idsOf("a"));
  await shows("(a)", "(a)", "(a/new)", "(a/old)", "b");
  expect(undo.mock.calls.map(([text]) => text)).toEqual(['Deleted "a"', 'Deleted "a"']);
  // Both trashed folders have the path "a" now, so this undo must bring back "a/new" and leave
  // "a/old" in the trash.
  undo.mock.calls[1]?.[1]();
  await vi.waitFor(() => shows("(a)", "(a/old)", "a", "a/new", "b"));
  await changes.restore(first);
  await shows("a", "a 2", "a 2/old", "a/new", "b");
});

test("a folder is moved with 2,000 items below it as one operation", async () => {
  // Numbers from 1000 to 2999 all have four digits, so their text order matches the order of the
  // query.
  const many = Array.from({ length: 2000 }, (_, number) => `a/in/${number + 1000}`);
  const { changes, error, idsOf, shows } = await openDrive("a", "a/in", ...many, "b", "b/c", "c");
  const send = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => send.mockRestore());
  // "a/in" travels with "a", "b" can't go into itself and is passed over silently, and "c" is
  // refused because "b/c" exists.
  await changes.move(idsOf("a/in", "a", "b", "c"), "b");
  await shows("b", "b/a", "b/a/in", ...many.map((path) => `b/${path}`), "b/c", "c");
  const uploads = send.mock.calls.filter(([url]) => String(url).endsWith("/sync"));
  // 2,002 rows change here, yet one request with one operation goes out.
  expect(uploads.map(([, init]) => JSON.parse(String(init?.body)).ops.length)).toEqual([1]);
  expect(error.mock.calls).toEqual([['"c" already exists in this location']]);
});

test("what has only just been deleted can go for good", async () => {
  const { changes, idsOf, service } = await openDrive("a", "b");
  await changes.delete(idsOf("a"));
  expect(await changes.deletePermanently(idsOf("a"))).toBe(true);
  // The query doesn't filter by deleted_at, so an "a" that was merely in the trash would still be
  // listed.
  expect(service.select("SELECT name FROM drive_items WHERE type = 'folder'")).toEqual([
    { name: "b" },
  ]);
});
