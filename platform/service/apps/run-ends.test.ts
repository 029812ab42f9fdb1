import { expect, test, vi } from "vitest";
import type { AppProcessRun } from "#shared/types/app-preview.ts";
import { createTestClock } from "../clock.ts";
import { Database } from "../database.ts";
import type { ServiceParts } from "../parts.ts";
import { SyncedRows } from "../sync/synced-rows.ts";
import { AppRuns } from "./app-runs.ts";

test("the end of a run waits for room on the disk, and its beginning does not come after it", () => {
  const clock = createTestClock("manual");
  const write = vi.fn();
  const database = { run: write, transaction: (work: () => void) => work() };
  const runs = new AppRuns({ clock, database, rows: { write } } as unknown as ServiceParts);
  const run = { id: "run", startedAt: 1, triggeredBy: "manual" } as AppProcessRun;
  const full = () => {
    throw Object.assign(new Error("full"), { code: "ENOSPC" });
  };
  write.mockImplementationOnce(full).mockImplementationOnce(full).mockImplementationOnce(full);
  expect(() => runs.keep({}, run)).toThrow("full");
  runs.keep({}, { ...run, finishedAt: 2, exitCode: 0 });
  clock.advance(120_000);
  expect(write.mock.lastCall?.[2]).toMatchObject({ status: "success", finished_at: 2 });
  expect(write).toHaveBeenCalledTimes(4);
});

test("whoever calls a process again and again fills no disk", () => {
  const database = new Database(":memory:");
  const parts = { database, rows: new SyncedRows(database) } as unknown as ServiceParts;
  const runs = new AppRuns(parts);
  const lines = [{ timestamp: 1, message: "Hello", stream: "stdout" as const }];
  for (let time = 1; time <= 1_010; time++) {
    const run = { id: `run ${time}`, componentId: "part", triggeredBy: "webhook" as const, lines };
    runs.write({ id: "part" }, { ...run, startedAt: time, finishedAt: time, exitCode: 0 });
  }
  const kept =
    "SELECT count(*) AS count, min(started_at) AS first FROM process_runs JOIN run_outputs ON run_id = id";
  expect(database.all(kept)).toEqual([{ count: 1_000, first: 11 }]);
  database.close();
});

test("what a run was given can be read until it has ended well", () => {
  const database = new Database(":memory:");
  const rows = new SyncedRows(database);
  const connectedComputers = { onDisconnect() {} };
  const clock = createTestClock("manual");
  const parts = { clock, connectedComputers, database, rows } as unknown as ServiceParts;
  const runs = new AppRuns(parts);
  const line = (message: string) => ({ timestamp: 1, message, stream: "stdout" as const });
  const begun = { componentId: "part", triggeredBy: "webhook" as const, startedAt: 1 };
  for (const [id, exitCode] of Object.entries({ good: 0, bad: 1, cutOff: undefined })) {
    const run = { ...begun, id, given: line("order") };
    runs.write({ id: "part" }, run);
    if (exitCode === undefined) continue;
    runs.write({ id: "part" }, { ...run, finishedAt: 2, exitCode, lines: [line("written")] });
  }
  runs.start(() => {});
  const textOf = (id: string) => runs.linesOf(id)?.map(({ message }) => message);
  expect(["good", "bad", "cutOff"].map(textOf)).toEqual([
    ["written"],
    ["order", "written"],
    ["order"],
  ]);
  database.close();
});
