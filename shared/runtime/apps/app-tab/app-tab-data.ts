import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import { isRecord, listOf, recordOf, textOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectAppRuntimes } from "../../../sync/queries/apps.ts";
import { selectDriveItemById } from "../../../sync/queries/drive.ts";
import { type GitOperation, recordedFiles } from "../../../types/changed-files.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readBody } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { type AppConfig, parseAppConfig } from "./app-config.ts";
import type { AppRuntimeRow } from "./preview-intent.ts";
import type { RunningApp } from "./preview-issue.ts";
import {
  isReconnectTimeoutError,
  isRecoverablePreviewError,
  runtimeErrorReason,
  runtimeErrorRecord,
  runtimeErrorText,
} from "./runtime-error.ts";

/** How far the reading of an app's `tovane.config.ts` has come. The service may answer with any other reason. */
export type AppConfigState =
  | "unknown"
  | "loaded"
  | "missing-or-invalid"
  | "no-checkout"
  | "repairing"
  | "unreachable"
  | "error"
  | (string & {});

/** What the synced rows say of one app: its item in the drive, and its parts that run. */
export class AppTabData {
  @observableRef accessor driveRow: SqlRow | null = null;
  /** One for each part and mode. */
  @observableRef accessor runtimeRows: readonly AppRuntimeRow[] = [];
  @observable accessor runtimeLoading = true;
  /** There were rows, and they went: with the user's right to see them, or with the parts that they stood for. */
  @observable accessor hasLostRows = false;
  /** What came of asking the service for a configuration that the row lacks. */
  @observable private accessor repairState: AppConfigState = "repairing";
  private hasAskedForConfig = false;
  /** Errors that the user has answered by starting anew: when each was seen, by the id of its row. */
  private readonly suppressed = observable.map<string, unknown>();
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly appId: string,
  ) {}

  init() {
    const { db } = this.runtime;
    this.disposers.add(
      db.watchQuery(
        () => selectDriveItemById(this.appId),
        ([row]) => row && this.syncDriveRow(row),
        runInAction,
      ),
      db.watchQuery(
        () => selectAppRuntimes(this.appId),
        (rows) => this.syncRuntimeRows(rows as AppRuntimeRow[]),
        runInAction,
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** An item that is gone takes its tab along, at once or after a release. Until then the last row stays. */
  get driveLoading(): boolean {
    return this.driveRow === null;
  }

  get name(): string | null {
    return textOf(this.driveRow?.name)?.trim() || null;
  }

  @computed get config(): AppConfig | null {
    return parseAppConfig(this.driveRow?.app_config);
  }

  /** Why the file as it is now can't be read. What is known of the app comes from an earlier one. */
  get configError(): string | null {
    return textOf(this.driveRow?.app_config_error) || null;
  }

  get configState(): AppConfigState {
    if (this.config) return "loaded";
    if (!this.driveRow) return "unknown";
    return this.checkoutComputerId ? this.repairState : "no-checkout";
  }

  get checkoutComputerId(): string | null {
    const { checkout_computer_id, computer_id } = this.driveRow ?? {};
    return textOf(checkout_computer_id) || textOf(computer_id) || null;
  }

  get repoMissing(): boolean {
    return Boolean(this.driveRow?.app_repo_id) && this.driveRow?.app_repo_status === "missing";
  }

  get hasGitRepo(): boolean {
    return Boolean(this.driveRow?.app_repo_id) && !this.repoMissing;
  }

  get commitHash(): string | null {
    return textOf(this.newestOfItem("commit_hash")) || null;
  }

  /** The commit that was published last. */
  get publishedCommitHash(): string | null {
    return textOf(this.newestOfItem("published_commit_hash")) || null;
  }

  /** The commit that its users get. */
  get deployedCommitHash(): string | null {
    return textOf(this.newestOfItem("deployed_commit_hash")) || null;
  }

  get publishedAt(): number | null {
    return Number(this.newestOfItem("app_published_at")) || null;
  }

  /** The files that have changed since the last commit. */
  get uncommittedCount(): number {
    return Number(this.newestOfItem("uncommitted_count")) || 0;
  }

  /** Commits that only the checkout has. With it, they would be gone. */
  get commitsAhead(): number {
    return Number(this.newestOfItem("commits_ahead")) || 0;
  }

  /** Commits that the checkout lacks. */
  get commitsBehind(): number {
    return Number(this.newestOfItem("commits_behind")) || 0;
  }

  get gitOperation(): GitOperation | null {
    return (this.newestOfItem("git_operation") as GitOperation | undefined) ?? null;
  }

  get conflictCount(): number {
    const files = recordedFiles(this.newestOfItem("uncommitted_files"));
    return files.filter((file) => file.conflictMarkerCount).length;
  }

  /** Anyone may open the published app. */
  get isPublic(): boolean {
    return Boolean(this.driveRow?.app_is_public);
  }

  /** By which the user interface is tried. */
  get uiPreviewRows(): readonly AppRuntimeRow[] {
    return this.runtimeRows.filter(
      ({ component_type, mode }) => component_type === "ui" && mode === "preview",
    );
  }

  /** The value of a row of a part, or one that this page has newer than that. */
  newest(row: AppRuntimeRow, column: string): unknown {
    const { instant } = this.runtime;
    return instant.get("app_runtimes", row.id, column, row[column], Number(row.updated_at));
  }

  /** The error for which the preview of the user interface has ended. */
  @computed get previewErrorDetail(): unknown {
    const row = this.uiPreviewRows.find((row) => this.hasFailed(row) && this.isTold(row));
    return row && this.newest(row, "error_detail");
  }

  get previewError(): string | null {
    return runtimeErrorText(this.previewErrorDetail);
  }

  get previewErrorReason(): string | null {
    return runtimeErrorReason(this.previewErrorDetail);
  }

  /** Set while as many other apps as may run on the computer of this one. */
  @computed get slotsFull(): { maxSlots: number; runningApps: readonly RunningApp[] } | null {
    if (this.previewErrorReason !== "slots_full") return null;
    const { max_slots, running_apps } = recordOf(runtimeErrorRecord(this.previewErrorDetail));
    const runningApps = listOf(running_apps)
      .filter(isRecord)
      .map(({ app_id, app_name, component_id, started_at }) => ({
        appId: String(app_id),
        componentId: String(component_id),
        appName: textOf(app_name) || t`App`,
        startedAt: Number(started_at),
      }));
    return { maxSlots: Number(max_slots), runningApps };
  }

  /** Where the computer looked for the files of the app, and found none. */
  get folderMissingPath(): string | null {
    if (this.previewErrorReason !== "folder_missing") return null;
    return textOf(runtimeErrorRecord(this.previewErrorDetail)?.path) ?? "";
  }

  /** An error that a preview gets over by itself, once it starts anew. */
  @computed get recoverablePreviewError(): string | null {
    const detail = this.uiPreviewRows
      .filter((row) => this.isWanted(row) && this.newest(row, "observed_state") === "error")
      .map((row) => this.newest(row, "error_detail"))
      .find(isRecoverablePreviewError);
    return runtimeErrorReason(detail) ?? runtimeErrorText(detail);
  }

  /** The errors that there are count as answered, until a computer reports anew. */
  @action suppressPreviewErrors() {
    for (const row of this.uiPreviewRows) {
      if (this.newest(row, "error_detail")) this.suppressed.set(row.id, this.seenAt(row));
    }
  }

  private newestOfItem(column: string): unknown {
    const { appId, driveRow, runtime } = this;
    const updatedAt = Number(driveRow?.updated_at);
    return runtime.instant.get("drive_items", appId, column, driveRow?.[column], updatedAt);
  }

  private hasFailed(row: AppRuntimeRow): boolean {
    const state = this.newest(row, "observed_state");
    return state === "error" || (state === "stopped" && !this.isWanted(row));
  }

  private isTold(row: AppRuntimeRow): boolean {
    const detail = this.newest(row, "error_detail");
    if (!runtimeErrorText(detail)) return false;
    if (!this.isWanted(row)) return !isReconnectTimeoutError(detail);
    return this.suppressed.get(row.id) !== this.seenAt(row);
  }

  private isWanted(row: AppRuntimeRow): boolean {
    return this.newest(row, "desired_state") === "running";
  }

  /** By the clock of the service alone: whoever changes what is wanted stamps the row too. */
  private seenAt(row: AppRuntimeRow): unknown {
    return this.newest(row, "observed_at") ?? null;
  }

  private syncDriveRow(row: SqlRow) {
    this.driveRow = row;
    if (this.config || !this.checkoutComputerId || this.hasAskedForConfig) return;
    this.hasAskedForConfig = true;
    void this.askForConfig();
  }

  private syncRuntimeRows(rows: readonly AppRuntimeRow[]) {
    this.hasLostRows = rows.length === 0 && (this.hasLostRows || this.runtimeRows.length > 0);
    this.runtimeRows = rows;
    this.runtimeLoading = false;
  }

  /** The configuration itself comes with the row. */
  async askForConfig(): Promise<void> {
    runInAction(() => {
      this.repairState = "repairing";
    });
    const request = { param: { itemId: this.appId } };
    const answer = await this.runtime.api.rpc
      .post("/apps/:itemId/sync-config", request)
      .then(async (response) => (response.ok ? readBody(response) : null))
      .catch(() => null);
    if (answer?.ok === true) return;
    runInAction(() => {
      this.repairState = textOf(answer?.reason) ?? "unreachable";
    });
  }
}
