import { expect, test, vi } from "vitest";
import type { AppProcessRun } from "#shared/types/app-preview.ts";
import { createTestClock } from "../clock.ts";
import type { ServiceParts } from "../parts.ts";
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
