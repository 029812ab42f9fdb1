/*
 * Checks what a ProcessCard tells of its process and which log, address and runs it leads to.
 * openCard opens a test app with one config and the given rows, and puts a mock in place of the
 * navigation, so the tests read from openResource which log was opened. The last test builds its
 * OpenApp directly, with a stub for the database watch.
 */
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { AppsApi } from "../../ground/api/apps-api.ts";
import { testRuntime } from "../../testing.ts";
import { OpenApp } from "./open-app.ts";
import { openTestApp } from "./testing.ts";

/**
 * Sync has no trigger and so counts as running all the time. Report is started by a schedule and
 * Orders by a webhook, which alone gives a process an address.
 */
const config = {
  components: [
    { name: "Sync", type: "process", path: "components/sync" },
    {
      name: "Report",
      type: "process",
      triggers: [{ name: "Morning", kind: "schedule", schedule: "0 8 * * *" }],
    },
    { name: "Orders", type: "process", triggers: [{ name: "New", kind: "webhook" }] },
  ],
};

/**
 * The name doubles as the id, which is why the log of the draft's row is expected under "Sync".
 */
const rowOf = (component_name: string, fields: SqlRow) => ({
  id: component_name,
  mode: "preview",
  component_name,
  component_type: "process",
  ...fields,
});

/**
 * The other rows go first, so a card that took the first row instead of looking at its mode would
 * fail.
 */
function openCard(name: string, fields: SqlRow, ...others: ReturnType<typeof rowOf>[]) {
  const openResource = vi.fn();
  const opened = openTestApp({
    item: { app_config: JSON.stringify(config) },
    rows: [...others, rowOf(name, fields)],
    fakes: { panes: { navigation: { openResource } as never } },
  });
  return { ...opened, card: opened.app.processCard(name), openResource };
}

/**
 * The white space around the line shows that the tooltip trims it.
 */
const outOfMemory = JSON.stringify({ reason: "oom", last_log_lines: "\n  Heap is full\n" });

// A row without an observed state counts as stopped. Report has no log even while it runs, since a
// triggered process has one for each run. The detail "?" holds no log lines, so the tooltip points
// to the logs.
test.each([
  ["Sync", { observed_state: "running" }, "This process is running.", true],
  ["Sync", { observed_state: "installing" }, "This process is starting.", false],
  ["Sync", {}, "This process is not running.", false],
  [
    "Sync",
    { observed_state: "error", error_detail: outOfMemory },
    "Out of memory\n\nHeap is full",
    true,
  ],
  [
    "Sync",
    { observed_state: "error", error_detail: "?" },
    "Crashed. Open logs to see details.",
    true,
  ],
  ["Report", { observed_state: "running" }, "This automation is on.", false],
  ["Report", { observed_state: "stopped" }, "This automation is off.", false],
])("%s with %j: %s", (name, fields, tooltip, hasLog) => {
  const { card } = openCard(name, fields);
  expect([card.statusTooltip, card.hasLog]).toEqual([tooltip, hasLog]);
});

test.each([
  ["stopped", "live"],
  ["running", "Sync"],
  ["error", "Sync"],
])("while the draft's process is %s, the log is that of %s", (observed_state, logSourceId) => {
  // The id is set after the spread, or both rows would be called "Sync" and the log could not tell
  // them apart.
  const live = { ...rowOf("Sync", { observed_state: "running" }), id: "live", mode: "production" };
  const { card, openResource } = openCard("Sync", { observed_state }, live);
  expect(card.hasLog).toBe(true);
  card.openLog();
  expect(openResource.mock.lastCall?.[0].config).toMatchObject({ logSourceId });
});

test("the address of a process with a webhook is asked for once somebody copies it", async () => {
  const { app, card, post } = openCard("Orders", { observed_state: "running" });
  expect([card.hasUrl, openCard("Report", {}).card.hasUrl]).toEqual([true, false]);
  const copy = vi.spyOn(app.runtime, "copyToClipboard");
  post.mockResolvedValueOnce({ url: "https://hooks.example/1" });
  await card.copyUrl();
  expect(card.isUrlCopied).toBe(true);
  // The card hands over a promise of the address and not the text, so the recorded argument is
  // awaited.
  expect(await copy.mock.lastCall?.[0]).toBe("https://hooks.example/1");
  expect(post.mock.calls.at(-1)?.[0]).toMatch(/\/process\/Orders\/webhook$/);
});

test("a run opens its log, which goes on as long as the run does", () => {
  const { app, card, openResource } = openCard("Report", { observed_state: "running" });
  const run = { id: "r", status: "running", duration: 0, triggeredBy: "manual", computerId: null };
  // Four runs are opened but three logs expected, as the one without an id has none. The run of
  // six minutes ago is still followed: its status decides, not its age.
  const now = Date.now();
  card.openRun({ ...run, startedAt: now });
  card.openRun({ ...run, startedAt: now - 360_000 });
  card.openRun({ ...run, startedAt: now, status: "interrupted" });
  card.openRun({ ...run, id: "", startedAt: now });
  expect(openResource.mock.calls.map(([{ config }]) => config)).toMatchObject([
    { type: "app-logs", appId: app.appId, logSourceId: "r", follow: true, runStatus: "running" },
    { startedAt: now - 360_000, follow: true, runStatus: "running" },
    { logSourceId: "r", runId: "r", follow: false, runStatus: "interrupted" },
  ]);
});

test("each card asks for the runs of its own process", async () => {
  // The spy sits on the prototype because RecentRuns makes a new AppsApi for each load. It is
  // restored at the end so that it doesn't outlive the test.
  const getProcessRuns = vi
    .spyOn(AppsApi.prototype, "getProcessRuns")
    .mockImplementation(async (_appId, process) => [{ id: `run of ${process}` }]);
  // Reports rows at once, which is what makes followRuns load the runs without a database.
  const watchQuery = (_build: unknown, onRows: (rows: []) => void) => {
    onRows([]);
    return () => {};
  };
  const app = new OpenApp(
    testRuntime({ db: { watchQuery } }),
    { id: "tab", mockMode: null },
    "space",
    "app",
  );
  const cards = ["Report", "Digest"].map((name) => app.processCard(name));
  for (const card of cards) card.followRuns();
  await vi.waitFor(() => expect(cards.some(({ runsLoading }) => runsLoading)).toBe(false));
  const ids = cards.map(({ runs }) => runs.map(({ id }) => id));
  expect(ids).toEqual([["run of Report"], ["run of Digest"]]);
  getProcessRuns.mockRestore();
});
