import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { Row } from "#shared/sync/schema.ts";
import type { AppRuntimeError } from "#shared/types/app-preview.ts";
import type { ServiceParts } from "../../parts.ts";
import type { AppComponent } from "../app-config.ts";

/** How a part of a released app stands. */
export interface PartState {
  state: "running" | "stopped" | "error";
  error?: AppRuntimeError;
}

interface LivePart {
  component: AppComponent;
  state: PartState["state"];
}

/** The rows of `app_runtimes` by which members see what runs of an app for its users, and say whether it is to. */
export class ProductionRows {
  constructor(private readonly parts: Pick<ServiceParts, "clock" | "database" | "rows">) {}

  ofApp(itemId: string): Row<"app_runtimes">[] {
    const sql = "SELECT * FROM app_runtimes WHERE mode = 'production' AND drive_item_id = ?";
    return this.parts.database.all(sql, [itemId]) as Row<"app_runtimes">[];
  }

  find(itemId: string, component: AppComponent): Row<"app_runtimes"> | null {
    return this.parts.rows.read("app_runtimes", rowId(itemId, component));
  }

  /** These parts are live from now on, and no others. A paused app stays so until somebody resumes it. */
  replace(itemId: string, parts: LivePart[], release: { commit: string; attempt: number }): void {
    const { clock, rows } = this.parts;
    const now = clock.now();
    const isPaused = this.isPaused(itemId);
    const known = new Set(this.ofApp(itemId).map(({ id }) => id));
    for (const { component, state } of parts) {
      const id = rowId(itemId, component);
      const isNew = !known.delete(id);
      rows.write("app_runtimes", id, {
        ...(isNew && { created_at: now }),
        drive_item_id: itemId,
        space_id: rows.read("drive_items", itemId)?.space_id ?? null,
        component_name: component.name,
        component_type: component.type,
        mode: "production",
        fly_app_name: releaseHostName(itemId),
        commit_hash: release.commit,
        attempt_started_at: release.attempt,
        desired_state: isPaused ? "stopped" : "running",
        observed_state: isPaused ? "stopped" : state,
        observed_at: now,
        error_detail: null,
        updated_at: now,
      });
    }
    for (const id of known) rows.write("app_runtimes", id, null);
  }

  isPaused(itemId: string): boolean {
    const rows = this.ofApp(itemId);
    return rows.length > 0 && rows.every((row) => row.desired_state === "stopped");
  }

  setPaused(itemId: string, isPaused: boolean): void {
    const { clock, database, rows } = this.parts;
    const now = clock.now();
    database.transaction(() => {
      for (const { attempt_started_at, id } of this.ofApp(itemId)) {
        // A number that is another one also within a millisecond.
        const attempt = Math.max(now, Number(attempt_started_at) + 1);
        const change = isPaused
          ? { desired_state: "stopped", observed_state: "stopped" }
          : { desired_state: "running", attempt_started_at: attempt };
        rows.write("app_runtimes", id, { ...change, error_detail: null, updated_at: now });
      }
    });
  }

  note({ id }: Row<"app_runtimes">, { state, error }: PartState): void {
    const now = this.parts.clock.now();
    this.parts.rows.write("app_runtimes", id, {
      observed_state: state,
      observed_at: now,
      error_detail: error ? JSON.stringify(error) : null,
      updated_at: now,
    });
  }

  /** The program in which all of them run has ended. */
  noteEnd(): void {
    const sql =
      "SELECT * FROM app_runtimes WHERE mode = 'production' AND observed_state = 'running'";
    const running = this.parts.database.all(sql) as Row<"app_runtimes">[];
    for (const row of running) this.note(row, { state: "stopped" });
  }
}

/** By this name the apps' host knows an app for good, whatever its slug is. */
export function releaseHostName(itemId: string): string {
  return `tovane-${itemId}`;
}

/** It stays the same from release to release. */
function rowId(itemId: string, { name, type }: AppComponent): string {
  return deterministicUuid(itemId, `production ${type}:${name}`);
}
