import type { Row } from "#shared/sync/schema.ts";
import type { AppLogLine, AppProcessRun } from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import { isDiskFull } from "../full-disk.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";

/** As clients count on it. */
const keptForMs = 7 * 86_400_000;

/** Whatever their age, as the page of the app lists them. */
const keptOfEachPart = 10;

/** Whatever their age: anybody may call a webhook, as often as they like. */
const mostOfEachPart = 1_000;

/** So many are removed at once. Each may have written much. */
const portion = 50;

const expired = `SELECT id FROM process_runs AS run WHERE finished_at < ? AND started_at <
  (SELECT started_at FROM process_runs WHERE fly_machine_id IS run.fly_machine_id
   ORDER BY started_at DESC LIMIT 1 OFFSET ${keptOfEachPart - 1})
  LIMIT ${portion}`;

const unfinished = "SELECT * FROM process_runs WHERE finished_at IS NULL";

const surplus = `SELECT id FROM process_runs WHERE fly_machine_id = ?
  ORDER BY started_at DESC LIMIT 2 OFFSET ${mostOfEachPart}`;

const insertOutput = "INSERT OR REPLACE INTO run_outputs VALUES (?, ?)";

const fullDiskWaitMs = 60_000;

type Parts = Pick<ServiceParts, "clock" | "connectedComputers" | "database" | "rows">;

/** The runs of processes that are triggered, each a row of `process_runs`. */
export class AppRuns {
  private tellOfCutOff: (runs: Row<"process_runs">[]) => void = () => {};

  constructor(private readonly parts: Parts) {}

  /** Calls back with the runs whose program has ended before them, with the last service for one. */
  start(tellOfCutOff: (runs: Row<"process_runs">[]) => void): void {
    const { connectedComputers, database } = this.parts;
    this.tellOfCutOff = tellOfCutOff;
    this.interrupt(database.all(unfinished));
    connectedComputers.onDisconnect(({ computerId }) =>
      this.interruptThose("computer_id = ?", computerId),
    );
  }

  /** The program in which all released apps run has ended. */
  noteReleasesEnd(): void {
    this.interruptThose("mode = ?", "production");
  }

  /** Removes old ones. Answers whether there are more. */
  removeExpired(): boolean {
    const { clock, database, rows } = this.parts;
    const old = database.all(expired, [clock.now() - keptForMs]);
    database.transaction(() => {
      for (const { id } of old) rows.write("process_runs", String(id), null);
    });
    return old.length === portion || this.moveOutputs();
  }

  /** A computer tells of one that has begun or ended. */
  note({ computerId }: ComputerLine, run: AppProcessRun): void {
    const component = this.parts.rows.read("app_runtimes", run.componentId);
    if (component?.computer_id === computerId) this.keep(component, run);
  }

  /** The end of a run is told only once. On a full disk it waits for room. */
  keep(component: Partial<Row<"app_runtimes">>, run: AppProcessRun): void {
    try {
      this.write(component, run);
    } catch (error) {
      if (run.finishedAt === undefined || !isDiskFull(error)) throw error;
      this.parts.clock.after(fullDiskWaitMs, () => this.keep(component, run));
    }
  }

  /** Of the part that this row of `app_runtimes` stands for. */
  write(component: Partial<Row<"app_runtimes">>, run: AppProcessRun): void {
    const { exitCode, finishedAt, given, lines, startedAt, triggeredBy } = run;
    const isOver = finishedAt !== undefined;
    // Its caller has heard that it was taken, and doesn't send it again.
    const unsettled = given && exitCode !== 0 ? [given] : [];
    const { database, rows } = this.parts;
    database.transaction(() => {
      rows.write("process_runs", run.id, {
        drive_item_id: component.drive_item_id ?? null,
        space_id: component.space_id ?? null,
        started_at: startedAt,
        finished_at: finishedAt ?? null,
        duration: isOver ? finishedAt - startedAt : null,
        exit_code: exitCode ?? null,
        status: isOver ? (exitCode === 0 ? "success" : "error") : "running",
        triggered_by: triggeredBy,
        // By this the runs of one part are known.
        fly_machine_id: component.id ?? null,
      });
      if (!lines && !given) return;
      database.run(insertOutput, [run.id, JSON.stringify([...unsettled, ...(lines ?? [])])]);
      for (const { id } of database.all(surplus, [String(component.id)])) {
        rows.write("process_runs", String(id), null);
      }
    });
  }

  /** When the last run of a part began; 0 if it had none. */
  lastStart({ id }: Row<"app_runtimes">): number {
    const sql = "SELECT max(started_at) AS time FROM process_runs WHERE fly_machine_id = ?";
    return Number(this.parts.database.all(sql, [id])[0]?.time);
  }

  /** The newest first, as clients show them: those of one process, in the draft and for users, or of all. */
  list(appId: string, limit: number, process: string | null) {
    const sql = `SELECT run.id, status, started_at AS startedAt, coalesce(duration, 0) AS duration,
        triggered_by AS triggeredBy, computer_id AS computerId
      FROM process_runs run LEFT JOIN app_runtimes part ON part.id = fly_machine_id
      WHERE run.drive_item_id = ?1 AND (?3 IS NULL OR component_name = ?3)
      ORDER BY started_at DESC LIMIT ?2`;
    return this.parts.database.all(sql, [appId, limit, process]);
  }

  /** What the last runs of a part that have ended wrote, the newest first. */
  lastOutputs({ id }: Row<"app_runtimes">, limit: number) {
    const sql = `SELECT id, status, started_at FROM process_runs
      WHERE fly_machine_id = ? AND finished_at NOT NULL ORDER BY started_at DESC LIMIT ?`;
    return this.parts.database.all(sql, [id, limit]).map(({ id, status, started_at }) => ({
      status: String(status),
      startedAt: Number(started_at),
      lines: this.linesOf(String(id)) ?? [],
    }));
  }

  /** What a run has written; null while it goes on, and for what is no run. */
  linesOf(runId: string): AppLogLine[] | null {
    const { database, rows } = this.parts;
    const run = rows.read("process_runs", runId);
    if (!run || run.status === "running") return null;
    const [output] = database.all("SELECT lines FROM run_outputs WHERE run_id = ?", [runId]);
    return output ? (parseJson(String(output.lines)) as AppLogLine[]) : [];
  }

  /** Once the rows themselves had them, and went to all clients with them. Answers whether there are more. */
  private moveOutputs(): boolean {
    const { database, rows } = this.parts;
    const sql = `SELECT id, output FROM process_runs WHERE output NOT NULL LIMIT ${portion}`;
    const written = database.all(sql);
    database.transaction(() => {
      for (const { id, output } of written) {
        database.run(insertOutput, [String(id), String(output)]);
        rows.write("process_runs", String(id), { output: null });
      }
    });
    return written.length === portion;
  }

  /** Those of parts whose rows meet the condition. */
  private interruptThose(condition: string, value: string) {
    const sql = `${unfinished} AND fly_machine_id IN
      (SELECT id FROM app_runtimes WHERE ${condition})`;
    this.interrupt(this.parts.database.all(sql, [value]));
  }

  private interrupt(runs: Record<string, unknown>[]) {
    const { clock, rows } = this.parts;
    const finished_at = clock.now();
    for (const { id } of runs) {
      rows.write("process_runs", String(id), { status: "interrupted", finished_at });
    }
    this.tellOfCutOff(runs as Row<"process_runs">[]);
  }
}
