/*
 * Builds the parts of the sample app: its config, the runtime rows of those parts, the past runs
 * of a process and the page of its preview. The config and the rows draw on the same constants, so
 * a part has the same name and type in both. The scenario's inventory decides whether the two
 * processes and the skills are there at all.
 */
import type { AppRuntimeRow } from "../preview-intent.ts";
import type { ProcessRun } from "../process-runs.ts";
import type { ReviewScenario } from "./review-scenarios.ts";

const dayMs = 86_400_000;

const page = { name: "Financial dashboard", type: "ui", path: "components/dashboard" };

/** Runs all the time. */
const sync = {
  name: "Transaction sync",
  type: "process",
  path: "components/transaction-sync",
};

const summary = {
  name: "Daily summary",
  type: "process",
  path: "components/daily-summary",
  triggers: [{ name: "Morning", kind: "schedule", schedule: "0 8 * * 1-5" }],
};

const skills = [
  { name: "Reconciliation review", path: "skills/reconciliation-review/SKILL.md" },
  { name: "Cash flow coach", path: "skills/cash-flow-coach/SKILL.md" },
];

/** As the row of an app has it. */
export function sampleConfig({ inventory }: ReviewScenario): string {
  // With inventory "processes" the config lists the two processes and no page. Another inventory
  // gives the page and both processes, and none gives the page alone, without skills.
  const processes = inventory ? [sync, summary] : [];
  return JSON.stringify({
    subtitle: "Accounts, transactions and reports in one place",
    components: inventory === "processes" ? processes : [page, ...processes],
    skills: inventory ? skills : [],
  });
}

export function sampleRows({ commit, id, inventory }: ReviewScenario): AppRuntimeRow[] {
  // The fields after the spread replace those of the preview row. The id needs its own
  // "sample:live:" start, because the same part can also have a preview row in the list.
  const live = [page, ...(inventory ? [sync, summary] : [])].map((part) => ({
    ...sampleRow(part, "running"),
    id: `sample:live:${part.name}`,
    mode: "production",
    fly_app_name: "sample",
  }));
  // The three groups add up: a released, running scenario with an inventory has 3 live rows, 1 for
  // the page and 2 for the processes, 6 in all.
  return [
    ...(commit === "released" ? live : []),
    ...(id === "running" ? [sampleRow(page, "running")] : []),
    ...(inventory ? [sampleRow(sync, "running"), sampleRow(summary, "stopped")] : []),
  ];
}

function sampleRow({ name, type }: { name: string; type: string }, state: string): AppRuntimeRow {
  return {
    id: `sample:${name}`,
    mode: "preview",
    component_name: name,
    component_type: type,
    desired_state: state,
    observed_state: state,
  };
}

export function sampleRuns(processName: string): ProcessRun[] {
  // Runs are found by name, so only the daily summary has them; another process gets an empty
  // list. The newest run comes first.
  if (processName !== summary.name) return [];
  const [yesterday, before] = [Date.now() - dayMs, Date.now() - 2 * dayMs];
  return [
    {
      id: "sample-run-2",
      status: "success",
      startedAt: yesterday,
      duration: 18_400,
      triggeredBy: "schedule",
      computerId: null,
    },
    {
      id: "sample-run-1",
      status: "error",
      startedAt: before,
      duration: 5100,
      triggeredBy: "manual",
      computerId: null,
    },
  ];
}

const pageMarkup = `<!doctype html>
<title>Review preview</title>
<style>
  body {
    display: grid;
    place-content: center;
    height: 100vh;
    margin: 0;
    background: #111;
    color: #eee;
    font: 15px system-ui;
    text-align: center;
  }
</style>
<h1>Review preview</h1>
<p>No real app runtime is connected.</p>`;

/**
 * The markup must be encoded: its colours contain "#", which would otherwise end the data and
 * begin the fragment of the URL.
 */
export const samplePageUrl = `data:text/html;charset=utf-8,${encodeURIComponent(pageMarkup)}`;
