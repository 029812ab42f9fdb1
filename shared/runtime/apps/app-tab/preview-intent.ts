import { runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { previewRowId } from "../../../sync/preview-row-id.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";

/** A part of an app that runs by itself while the app is tried. */
export interface PreviewComponent {
  name: string;
  type: "ui" | "process";
}

/** One part of an app in one mode, "preview" or "production": what is wanted of it, and how it stands. */
export type AppRuntimeRow = SqlRow & { id: string };

/** What is known of the app whose preview is to start or stop. */
export interface PreviewedApp {
  readonly runtime: AppRuntime;
  readonly appId: string;
  readonly spaceId: string;
  readonly data: {
    runtimeRows: readonly AppRuntimeRow[];
    readonly checkoutComputerId: string | null;
  };
  readonly details: {
    /** As the app's configuration lists them. */
    readonly uiAndProcessComponents: readonly { name?: unknown; type?: unknown }[];
    readonly uiName: string;
  };
}

export type PreviewState = "running" | "stopped";

/** Keeps records that merely look like one from starting a preview. */
const made = Symbol("preview-auto-start");

export interface PreviewAutoStartIntent {
  kind: "preview-auto-start";
  appId: string;
  [made]: true;
}

const idleStopMs = 1_800_000;

/**
 * Writes what is wanted of each part of the app. The computer that holds its checkout starts and ends the processes.
 * The app's own rows say so at once, before the database has answered.
 */
export async function setAppPreviewDesiredState(
  app: PreviewedApp,
  state: PreviewState,
): Promise<void> {
  const { data, runtime } = app;
  const components = previewComponents(app);
  if (components.length === 0) {
    throw new Error("No UI or process component found for this app");
  }
  const storedIds = new Set(data.runtimeRows.map(({ id }) => id));
  const rows = components.map((component) => buildPreviewRuntimeRow(app, state, component));
  const writtenIds = new Set(rows.map(({ id }) => id));
  runInAction(() => {
    data.runtimeRows = [...data.runtimeRows.filter(({ id }) => !writtenIds.has(id)), ...rows];
  });
  for (const row of rows) {
    if (!storedIds.has(row.id)) await insertSyncedRow(runtime, "app_runtimes", row);
    else await runtime.db.update("app_runtimes", desiredState(state), "id = ?", [row.id]);
  }
}

/** The components that have run before, then those of the configuration. An app that names none has its user interface. */
export function previewComponents({ data, details }: PreviewedApp): PreviewComponent[] {
  const found = new Map<string, PreviewComponent>();
  const add = (name: unknown, type: unknown) => {
    if (type !== "ui" && type !== "process") return;
    if (typeof name === "string" && name.trim()) found.set(`${type}:${name}`, { name, type });
  };
  for (const row of previewRows(data.runtimeRows)) add(row.component_name, row.component_type);
  for (const { name, type } of details.uiAndProcessComponents) add(name, type);
  if (found.size === 0) add(details.uiName, "ui");
  return [...found.values()];
}

/** The row as it is to be, with what the computer has reported of it. */
export function buildPreviewRuntimeRow(
  { data, appId, spaceId }: PreviewedApp,
  state: PreviewState,
  { name, type }: PreviewComponent,
): AppRuntimeRow {
  const now = Date.now();
  const known = previewRows(data.runtimeRows).find(
    ({ component_name, component_type }) => component_name === name && component_type === type,
  );
  return {
    id: known?.id ?? previewRowId(appId, type, name),
    drive_item_id: appId,
    component_name: name,
    component_type: type,
    mode: "preview",
    space_id: spaceId,
    computer_id: data.checkoutComputerId,
    fly_app_name: null,
    commit_hash: null,
    ...desiredState(state),
    observed_state: known?.observed_state ?? "stopped",
    observed_at: known?.observed_at ?? null,
    daemon_generation: known?.daemon_generation ?? 0,
    slot_loopback_ip: known?.slot_loopback_ip ?? null,
    slot_proxy_port: known?.slot_proxy_port ?? null,
    slot_app_port: known?.slot_app_port ?? null,
    slot_dev_pid: known?.slot_dev_pid ?? null,
    error_detail: null,
    attempt_started_at: known?.attempt_started_at ?? null,
    last_accessed_at: known?.last_accessed_at ?? null,
    idle_stop_after_ms: known?.idle_stop_after_ms ?? idleStopMs,
    created_at: known?.created_at ?? now,
    updated_at: now,
  };
}

/** Also for an app that is not open. Answers false when the user keeps what they have typed in one that is. */
export async function stopAppPreviewRows(
  { db, panes }: AppRuntime,
  appId: string,
): Promise<boolean> {
  for (const tab of panes.tabStores.flatMap(({ tabs }) => tabs))
    if (tab.type === "app" && tab.appId === appId && !(await tab.mayLeave())) return false;
  const where = "drive_item_id = ? AND mode = 'preview'";
  await db.update("app_runtimes", desiredState("stopped"), where, [appId]);
  return true;
}

/**
 * The preview of an open app starts by itself, unless it runs or the user has stopped it. One that was only paused
 * because nobody looked at it starts again.
 */
export function previewAutoStartIntent(
  appId: string | null | undefined,
  runtimeRows: readonly AppRuntimeRow[],
): PreviewAutoStartIntent | null {
  const isPaused = ({ desired_state, idle_stop_reason }: AppRuntimeRow) =>
    desired_state === "stopped" && idle_stop_reason === "inactivity";
  if (!appId || !previewRows(runtimeRows).every(isPaused)) return null;
  return { kind: "preview-auto-start", appId, [made]: true };
}

/** What the user wants is never a pause. */
function desiredState(state: PreviewState) {
  return { desired_state: state, idle_stopped_at: null, idle_stop_reason: null };
}

function previewRows(rows: readonly AppRuntimeRow[]): readonly AppRuntimeRow[] {
  return rows.filter(({ mode }) => mode === "preview");
}
