import { EventEmitter } from "node:events";
import type { SqlRow } from "#shared/sync/engine.ts";
import { previewRowId } from "#shared/sync/preview-row-id.ts";
import type {
  AppEvent,
  AppRuntimeError,
  CheckedOutApp,
  WantedComponent,
} from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import { computerIsOffline } from "../computers/refusals.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowWrite } from "../sync/synced-rows.ts";
import { until } from "../until.ts";
import { type AppComponent, schedulesOf } from "./app-config.ts";
import { findApp, type KnownApp } from "./known-app.ts";
import { startObstacle } from "./start-obstacle.ts";

/** All that runs there may need its time to end. */
const changeTimeoutMs = 60_000;

const idleStopMs = 1_800_000;

type Parts = Pick<
  ServiceParts,
  | "clock"
  | "computerLifecycle"
  | "connectedComputers"
  | "containers"
  | "database"
  | "hostedComputers"
  | "rows"
>;

/** A row of `app_runtimes` by which a part of an app is tried. */
export type PreviewRow = SqlRow & { id: string };

/** What a computer was told last, and when it has done that. */
interface Told {
  text: string;
  done: Promise<unknown>;
}

const isWanted = ({ desired_state }: SqlRow) => desired_state === "running";
const isActive = ({ observed_state }: SqlRow) =>
  ["waking", "starting", "running"].includes(String(observed_state));

/**
 * Has computers run the parts of apps that members try. What is wanted stands in `desired_state` of their rows, which
 * members write, and how it stands in `observed_state`, which is written here alone.
 */
export class AppPreviews {
  private readonly told = new WeakMap<ComputerLine, Told>();
  /** Rows that somebody wants to run since they were looked at last. Only for these a computer is woken. */
  private readonly asked = new Set<string>();
  private readonly events = new EventEmitter().setMaxListeners(0);
  private hasNews = false;
  private isClosed = false;

  constructor(private readonly parts: Parts) {
    const { connectedComputers, database, rows } = parts;
    rows.onChange((write) => write && this.note(write));
    database.onCommit(() => {
      if (!this.hasNews) return;
      this.hasNews = false;
      // The transaction of whoever has written is over then.
      queueMicrotask(() => this.follow());
    });
    connectedComputers.onConnect(() => this.follow());
    connectedComputers.onDisconnect(({ computerId }) => this.noteGone(computerId));
  }

  /** What ran when the service ended runs again once its computer is there. */
  start(): void {
    this.tell(this.select().filter(isActive), "stopped");
  }

  close(): void {
    this.isClosed = true;
  }

  /** Calls back after each change of a preview. */
  onChange(listener: () => void): void {
    this.events.on("change", listener);
  }

  get active(): PreviewRow[] {
    return this.select().filter((row) => isWanted(row) && isActive(row));
  }

  rowsOf(appId: string): PreviewRow[] {
    return this.select("drive_item_id = ?", [appId]);
  }

  find(appId: string, { name, type }: Pick<AppComponent, "name" | "type">): PreviewRow | undefined {
    return this.rowsOf(appId).find(
      (row) => row.component_name === name && row.component_type === type,
    );
  }

  /** How a part stands once it is not about to start any more, or when the time is over. */
  async settled(id: string, timeoutMs: number): Promise<SqlRow | null> {
    const read = () => this.parts.rows.read("app_runtimes", id);
    const hasSettled = () => {
      const row = read();
      return !row || !isWanted(row) || ["error", "running"].includes(String(row.observed_state));
    };
    await until(hasSettled, this.events, "change", this.parts.clock, timeoutMs);
    return read();
  }

  /** Has parts of an app run, also those that have failed. */
  run(app: KnownApp, components: AppComponent[]): void {
    const { clock, database, rows } = this.parts;
    const now = clock.now();
    database.transaction(() => {
      for (const component of components) {
        const { name, type } = component;
        const known = this.find(app.id, component);
        const id = known?.id ?? previewRowId(app.id, type, name);
        this.asked.add(id);
        rows.write("app_runtimes", id, {
          ...(!known && {
            drive_item_id: app.id,
            space_id: app.spaceId,
            component_name: name,
            component_type: type,
            mode: "preview",
            observed_state: "stopped",
            idle_stop_after_ms: idleStopMs,
            created_at: now,
          }),
          desired_state: "running",
          idle_stopped_at: null,
          idle_stop_reason: null,
          updated_at: now,
        });
      }
    });
  }

  stop(app: KnownApp, components: AppComponent[]): void {
    const known = components.flatMap((component) => this.find(app.id, component) ?? []);
    this.write(known, { desired_state: "stopped", idle_stopped_at: null, idle_stop_reason: null });
  }

  restart(app: KnownApp, components: AppComponent[]): void {
    const known = components.flatMap((component) => this.find(app.id, component) ?? []);
    this.parts.database.transaction(() => {
      this.tell(known, "stopped");
      this.run(app, components);
    });
  }

  /** Until somebody looks at the app again. */
  pause(appId: string): void {
    this.write(this.rowsOf(appId), {
      desired_state: "stopped",
      idle_stopped_at: this.parts.clock.now(),
      idle_stop_reason: "inactivity",
    });
  }

  /** The configuration of an app has changed: its rows are those of the parts that it names. */
  followConfig(app: KnownApp): void {
    const known = this.rowsOf(app.id);
    const isNamed = (row: PreviewRow) => componentOf(app, row) !== undefined;
    for (const row of known) {
      if (!isNamed(row)) this.parts.rows.write("app_runtimes", row.id, null);
    }
    const isRunning = known.some((row) => isWanted(row) && isNamed(row));
    if (isRunning)
      this.run(
        app,
        app.components.filter((part) => !this.find(app.id, part)),
      );
  }

  /** A computer tells how one of its parts stands. */
  noteState(
    { computerId }: ComputerLine,
    { componentId, attempt, state, error }: Extract<AppEvent, { type: "app.state" }>,
  ): void {
    const row = this.parts.rows.read("app_runtimes", componentId) as PreviewRow | null;
    const isMeant = row?.computer_id === computerId && row.attempt_started_at === attempt;
    if (!isMeant || !isWanted(row)) return;
    // Nothing more is wanted of a process whose work is done.
    const more: SqlRow = state === "stopped" ? { desired_state: "stopped" } : {};
    this.tell([row], state, error, more);
  }

  private note({ table, before, after }: RowWrite) {
    if (table === "drive_items") this.hasNews ||= (after ?? before)?.type === "app";
    if (table !== "app_runtimes" || (after ?? before)?.mode !== "preview") return;
    this.hasNews = true;
    if (after && isWanted(after) && !(before && isWanted(before))) this.asked.add(String(after.id));
  }

  private follow() {
    if (this.isClosed) return;
    const { connectedComputers } = this.parts;
    const rows = this.select();
    for (const appId of new Set(rows.map(({ drive_item_id }) => String(drive_item_id)))) {
      this.followApp(
        appId,
        rows.filter(({ drive_item_id }) => drive_item_id === appId),
      );
    }
    this.asked.clear();
    for (const line of connectedComputers.all) this.tellComputer(line);
    this.events.emit("change");
  }

  private followApp(appId: string, rows: PreviewRow[]) {
    const app = findApp(this.parts, appId);
    const wanted = rows.filter(isWanted);
    const ended = rows.filter((row) => {
      const isThere = this.parts.connectedComputers.find(String(row.computer_id));
      return !isWanted(row) && !isThere && row.observed_state !== "stopped";
    });
    this.tell(ended, "stopped");
    if (!app) {
      // It may come back from the trash.
      if (this.parts.rows.read("drive_items", appId)) {
        if (wanted.length > 0) this.pause(appId);
      } else for (const { id } of rows) this.parts.rows.write("app_runtimes", id, null);
      return;
    }
    const due = wanted.filter((row) => {
      const { observed_state } = row;
      const isTriedAgain = observed_state === "error" && this.asked.has(row.id);
      const hasMoved = observed_state === "running" && row.computer_id !== app.computerId;
      return !observed_state || observed_state === "stopped" || isTriedAgain || hasMoved;
    });
    if (due.length > 0) this.begin(app, due);
  }

  private begin(app: KnownApp, due: PreviewRow[]) {
    const { clock, connectedComputers } = this.parts;
    if (!connectedComputers.find(app.computerId ?? "")) {
      if (due.some(({ id }) => this.asked.has(id))) void this.wake(app, due);
      return;
    }
    const obstacle = startObstacle(this.parts, app, this.active);
    if (obstacle) return this.tell(due, "error", obstacle);
    const isNamed = (row: PreviewRow) => componentOf(app, row) !== undefined;
    this.tell(
      due.filter((row) => !isNamed(row)),
      "error",
      { reason: "crashed", message: "The tovane.config.ts of this app does not name this part." },
    );
    const named = due.filter(isNamed);
    this.tell(named, "starting", undefined, {
      attempt_started_at: Math.max(
        clock.now(),
        ...named.map((row) => Number(row.attempt_started_at) + 1),
      ),
      computer_id: app.computerId,
    });
  }

  /** A device starts by itself what is wanted, once it is back. */
  private async wake({ computerId }: KnownApp, due: PreviewRow[]) {
    const { computerLifecycle, hostedComputers, rows } = this.parts;
    if (!computerId || !hostedComputers.has(computerId)) return;
    this.tell(due, "waking");
    const waiting = () => {
      if (this.isClosed) return [];
      return due.filter(({ id }) => rows.read("app_runtimes", id)?.observed_state === "waking");
    };
    try {
      if (!hostedComputers.isOn(computerId)) await computerLifecycle.wake(computerId);
      if (!(await hostedComputers.reach(computerId))) throw new Error(computerIsOffline);
      this.tell(waiting(), "stopped");
    } catch (error) {
      const { message } = error as Error;
      this.tell(waiting(), "error", { reason: "computer_disconnected", message });
    }
  }

  private tellComputer(line: ComputerLine) {
    const apps = this.appsOn(line.computerId);
    // Most computers never have any.
    if (apps.length === 0 && this.select("computer_id = ?", [line.computerId]).length === 0) return;
    const text = JSON.stringify(apps);
    const known = this.told.get(line);
    const isKnown = known?.text === text;
    const done = isKnown
      ? known.done
      : line.call("apps.set", { apps }, { timeoutMs: changeTimeoutMs });
    this.told.set(line, { text, done });
    done.then(
      () => this.noteEnded(line),
      () => this.told.delete(line),
    );
  }

  private appsOn(computerId: string): CheckedOutApp[] {
    const { database } = this.parts;
    const sql = `SELECT id FROM drive_items
      WHERE type = 'app' AND checkout_computer_id = ? AND deleted_at IS NULL ORDER BY id`;
    return database.all(sql, [computerId]).flatMap(({ id }) => {
      const app = findApp(this.parts, String(id));
      if (!app?.folder) return [];
      const running = this.rowsOf(app.id).filter((row) => isWanted(row) && isActive(row));
      const components = running.flatMap((row): WantedComponent[] => {
        const component = componentOf(app, row);
        const isThere = row.computer_id === computerId && row.observed_state !== "waking";
        if (!component || !isThere) return [];
        const { name, path, type } = component;
        const attempt = Number(row.attempt_started_at);
        return [{ id: row.id, name, type, path, schedules: schedulesOf(component), attempt }];
      });
      return [{ appId: app.id, folder: app.folder, components }];
    });
  }

  /** The computer has ended what is not wanted any more. */
  private noteEnded({ computerId }: ComputerLine) {
    if (this.isClosed) return;
    const ended = this.select("computer_id = ?", [computerId]).filter((row) => !isWanted(row));
    this.tell(
      ended.filter(({ observed_state }) => observed_state !== "stopped"),
      "stopped",
    );
  }

  private noteGone(computerId: string) {
    const gone = this.select("computer_id = ?", [computerId]);
    this.tell(gone.filter(isActive), "stopped");
  }

  private tell(
    rows: PreviewRow[],
    observed_state: "waking" | "starting" | "running" | "stopped" | "error",
    error?: AppRuntimeError,
    more?: SqlRow,
  ) {
    const error_detail = error ? JSON.stringify(error) : null;
    this.write(rows, {
      observed_state,
      observed_at: this.parts.clock.now(),
      error_detail,
      ...more,
    });
  }

  private write(changed: PreviewRow[], values: SqlRow) {
    const { clock, database, rows } = this.parts;
    if (changed.length === 0) return;
    const updated_at = clock.now();
    database.transaction(() => {
      for (const { id } of changed) rows.write("app_runtimes", id, { ...values, updated_at });
    });
  }

  private select(condition = "true", values: string[] = []): PreviewRow[] {
    const sql = `SELECT * FROM app_runtimes WHERE mode = 'preview' AND ${condition} ORDER BY id`;
    return this.parts.database.all(sql, values) as PreviewRow[];
  }
}

function componentOf(app: KnownApp, row: SqlRow): AppComponent | undefined {
  return app.components.find(
    ({ name, type }) => row.component_name === name && row.component_type === type,
  );
}
