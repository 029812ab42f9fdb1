import { autorun, observable, runInAction } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { testRuntime } from "../../testing.ts";

const device = {
  id: "here",
  label: "Laptop",
  type: "device",
  platform: "linux",
  connection_state: "online",
  lifecycle_operation: "idle",
  lifecycle_operation_error: null,
};
const offline = (id: string, more: SqlRow = {}): SqlRow => ({
  id,
  label: id,
  type: "device",
  platform: "linux",
  connection_state: "offline",
  updated_at: 1,
  ...more,
});

/** The list in an open space, and what delivers the rows of a table. */
async function openList(currentDeviceComputer: typeof device | null = null) {
  const watches: { sql: string; onRows: OnRows }[] = [];
  const computer = observable({
    currentDeviceComputer,
    deviceComputerId: currentDeviceComputer?.id ?? null,
  });
  const runtime = testRuntime({
    computer,
    db: {
      watchRows(sql: string, _params: unknown, onRows: OnRows) {
        watches.push({ sql, onRows });
        return () => {};
      },
    },
    session: { user: { id: "anna", email: "" }, activeSession: null },
    space: { currentSpaceId: "home" },
  });
  const list = runtime.computerSettings;
  list.init();
  onTestFinished(() => list.close());
  void list.entries;
  await Promise.resolve();
  const deliver = (table: string, ...rows: SqlRow[]) =>
    runInAction(() => {
      const from = new RegExp(`FROM ${table}\\b`);
      for (const { sql, onRows } of watches) if (from.test(sql)) onRows(rows);
    });
  return { computer, deliver, instant: runtime.instant, list };
}

test("this device comes first until its row has its place, and itself says how it stands", async () => {
  const { computer, deliver, list } = await openList(device);
  const shown = () => list.entries.map(({ id, displayState }) => `${id} ${displayState}`);
  deliver("computers", offline("office"), offline("browser", { type: "kernel-computer" }));
  expect(shown()).toEqual(["here online", "office offline"]);
  deliver("computers", offline("office"), offline("here"));
  expect(shown()).toEqual(["office offline", "here online"]);
  runInAction(() => {
    computer.currentDeviceComputer = { ...device, connection_state: "offline" };
  });
  expect(shown()).toEqual(["office offline", "here offline"]);
});

test.each([
  [{ connection_state: "online" }, "online"],
  [{ connection_state: "online", lifecycle_operation: "stopping" }, "stopping"],
  [{ connection_state: "online", update_state: '{"phase":"downloading"}' }, "updating"],
  [{ connection_state: "online", update_state: '{"phase":"available"}' }, "online"],
  [{ update_state: '{"phase":"idle","applying":true}' }, "offline"],
])("a computer with %j is %s", async (columns, state) => {
  const { deliver, list } = await openList();
  deliver("computers", offline("office", columns));
  expect(list.entries[0]?.displayState).toBe(state);
});

test("what concerns one computer wakes only who shows it, and a heartbeat nobody", async () => {
  const { deliver, instant, list } = await openList();
  const rows = ["a", "b", "c"].map((id) => offline(id, { connection_state: "online" }));
  deliver("computers", ...rows);
  const drawn: string[] = [];
  const views = [
    autorun(() => drawn.push(`list ${list.entries.length}`)),
    autorun(() => drawn.push(`names ${list.computerLabelMap.size}`)),
    ...list.entries.map((entry) =>
      autorun(() => drawn.push(`${entry.info?.label} ${entry.displayState}`)),
    ),
  ];
  onTestFinished(() => {
    for (const stop of views) stop();
  });
  drawn.length = 0;
  deliver("computers", ...rows.map((row) => ({ ...row, updated_at: 2 })));
  expect(drawn).toEqual([]);
  instant.handleBatch([
    {
      op: "update",
      table: "computers",
      id: "b",
      changes: { connection_state: "offline" },
      updatedAt: 3,
    },
  ]);
  expect(drawn).toEqual(["b offline"]);
  instant.clear();
});
