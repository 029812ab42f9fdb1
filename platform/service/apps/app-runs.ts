import type { SqlRow } from "#shared/sync/engine.ts";
import type { AppLogLine, AppProcessRun } from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import { isDiskFull } from "../full-disk.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";

const fullDiskWaitMs = 60_000;

type Parts = Pick<ServiceParts, "clock" | "connectedComputers" | "database" | "rows">;

/** The runs of processes that run by a schedule, each a row of `process_runs`. */
export class AppRuns {
  constructor(private readonly parts: Parts) {}

  start(): void {
    const { connectedComputers, database } = this.parts;
    const unfinished = "SELECT id FROM process_runs WHERE status = 'running'";
    this.interrupt(database.all(unfinished).map(({ id }) => String(id)));
    connectedComputers.onDisconnect(({ computerId }) => {
      const sql = `${unfinished} AND drive_item_id IN
        (SELECT drive_item_id FROM app_runtimes WHERE computer_id = ?)`;
      this.interrupt(database.all(sql, [computerId]).map(({ id }) => String(id)));
    });
  }

  /** A computer tells of one that has begun or ended. */
  note({ computerId }: ComputerLine, run: AppProcessRun): void {
    const component = this.parts.rows.read("app_runtimes", run.componentId);
    if (component?.computer_id === computerId) this.keep(component, run);
  }

  /** The end of a run is told only once. On a full disk it waits for room. */
  keep(component: SqlRow, run: AppProcessRun): void {
    try {
      this.write(component, run);
    } catch (error) {
      if (run.finishedAt === undefined || !isDiskFull(error)) throw error;
      this.parts.clock.after(fullDiskWaitMs, () => this.keep(component, run));
    }
  }

  /** Of the part that this row of `app_runtimes` stands for. */
  write(component: SqlRow, run: AppProcessRun): void {
    const { exitCode, finishedAt, lines, startedAt, triggeredBy } = run;
    const isOver = finishedAt !== undefined;
    this.parts.rows.write("process_runs", run.id, {
      drive_item_id: component.drive_item_id ?? null,
      space_id: component.space_id ?? null,
      started_at: startedAt,
      finished_at: finishedAt ?? null,
      duration: isOver ? finishedAt - startedAt : null,
      exit_code: exitCode ?? null,
      status: isOver ? (exitCode === 0 ? "success" : "error") : "running",
      triggered_by: triggeredBy,
      output: lines ? JSON.stringify(lines) : null,
      // By this the runs of one part are known.
      fly_machine_id: component.id ?? null,
    });
  }

  /** Whether the last other run of a part that has ended by itself went wrong. */
  hasFailedBefore({ drive_item_id, id }: SqlRow, runId: string): boolean {
    const sql = `SELECT status FROM process_runs
      WHERE drive_item_id = ? AND fly_machine_id = ? AND id <> ? AND status IN ('error', 'success')
      ORDER BY started_at DESC LIMIT 1`;
    const [before] = this.parts.database.all(sql, [String(drive_item_id), String(id), runId]);
    return before?.status === "error";
  }

  /** When the last run of a part began; 0 if it had none. */
  lastStart({ drive_item_id, id }: SqlRow): number {
    const sql = `SELECT max(started_at) AS time FROM process_runs
      WHERE drive_item_id = ? AND fly_machine_id = ?`;
    return Number(this.parts.database.all(sql, [String(drive_item_id), String(id)])[0]?.time);
  }

  /** The newest first, as clients show them. */
  list(appId: string, limit: number, computerId: string | null) {
    const sql = `SELECT id, status, started_at AS startedAt, duration, triggered_by AS triggeredBy
      FROM process_runs WHERE drive_item_id = ? ORDER BY started_at DESC LIMIT ?`;
    const runs = this.parts.database.all(sql, [appId, limit]);
    return runs.map((run) => ({ ...run, duration: run.duration ?? 0, computerId }));
  }

  /** What a run has written; null while it goes on, and for what is no run. */
  linesOf(runId: string): AppLogLine[] | null {
    const run = this.parts.rows.read("process_runs", runId);
    if (!run || run.status === "running") return null;
    return run.output ? (parseJson(String(run.output)) as AppLogLine[]) : [];
  }

  private interrupt(ids: string[]) {
    const { clock, rows } = this.parts;
    const finished_at = clock.now();
    for (const id of ids) rows.write("process_runs", id, { status: "interrupted", finished_at });
  }
}
