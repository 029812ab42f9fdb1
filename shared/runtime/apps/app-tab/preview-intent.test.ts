/*
 * Checks how a wished preview state becomes rows in memory and writes to the database, which parts
 * of an app count, and when a preview may start by itself. The functions take plain objects with
 * the fields they read, so no open app is needed.
 */
import { expect, test, vi } from "vitest";
import type { AppRuntime } from "../../app-runtime.ts";
import { testRuntime } from "../../testing.ts";
import {
  type AppRuntimeRow,
  type PreviewedApp,
  previewAutoStartIntent,
  previewComponents,
  setAppPreviewDesiredState,
} from "./preview-intent.ts";

/**
 * Paused for want of use: both `desired_state` and `idle_stop_reason` are needed for that, and the
 * cases below vary one or the other.
 */
const webRow: AppRuntimeRow = {
  id: "r1",
  mode: "preview",
  component_name: "web",
  component_type: "ui",
  desired_state: "stopped",
  idle_stop_reason: "inactivity",
  observed_state: "stopped",
  slot_app_port: 4000,
};

function appOf(
  runtimeRows: readonly AppRuntimeRow[],
  uiAndProcessComponents: PreviewedApp["details"]["uiAndProcessComponents"] = [],
  runtime: AppRuntime = testRuntime(),
) {
  return {
    runtime,
    appId: "app",
    spaceId: "home",
    data: { runtimeRows, checkoutComputerId: "c1" },
    details: { uiAndProcessComponents, uiName: "main" },
  };
}

test("a wish shows at once, changes the row that there is, and makes one for each other part", async () => {
  const written: unknown[][] = [];
  const note = (operation: string) =>
    vi.fn(async (...args: unknown[]) => {
      written.push([operation, ...args]);
      return { rows: [], rowsAffected: 1, changes: 1 };
    });
  const runtime = testRuntime({ db: { insert: note("insert"), update: note("update") } });
  const parts = [
    { name: "web", type: "ui" },
    { name: "worker", type: "process" },
    { name: "notes", type: "skill" },
  ];
  // Has the same component name as `webRow` but another mode, so it must be neither matched nor
  // rewritten.
  const production = { ...webRow, id: "r0", mode: "production" };
  const app = appOf([production, webRow], parts, runtime);
  // Not awaited yet, as the rows in memory have to change before the first database call answers.
  const wish = setAppPreviewDesiredState(app, "running");
  const wanted = { desired_state: "running", idle_stopped_at: null, idle_stop_reason: null };
  expect(app.data.runtimeRows).toMatchObject([
    production,
    { ...webRow, ...wanted },
    { component_name: "worker", ...wanted, observed_state: "stopped", computer_id: "c1" },
  ]);
  await wish;
  // The stored row gets just the three wished fields, leaving what the computer reported alone;
  // the new one is inserted whole.
  expect(written).toEqual([
    ["update", "app_runtimes", wanted, "id = ?", ["r1"]],
    ["insert", "app_runtimes", app.data.runtimeRows[2]],
  ]);
});

test("an app that names no part has its user interface", () => {
  // A blank name is skipped, which leaves no part and brings in `uiName`, here "main".
  expect(previewComponents(appOf([], [{ name: " ", type: "ui" }]))).toEqual([
    { name: "main", type: "ui" },
  ]);
});

const stoppedByUser = { ...webRow, id: "r2", idle_stop_reason: null };

// With only a production row, no preview row is left to object, so the preview starts. One row
// that is not paused is enough to prevent it.
test.each<[string, string | null, AppRuntimeRow[], boolean]>([
  ["was never tried", "app", [{ ...stoppedByUser, mode: "production" }], true],
  ["was paused", "app", [webRow, { ...webRow, id: "r3" }], true],
  ["was stopped in part by the user", "app", [webRow, stoppedByUser], false],
  ["runs", "app", [{ ...webRow, desired_state: "running" }], false],
  ["is unknown", null, [], false],
])("the preview of an app that %s starts by itself or not", (_case, appId, rows, starts) => {
  expect(previewAutoStartIntent(appId, rows) !== null).toBe(starts);
});
