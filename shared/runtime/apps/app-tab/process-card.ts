/*
 * Derives what one process of an app shows from the runtime rows and the config that the app
 * holds. The row getter picks the row that counts, statusIn reads its state, and tooltip, log and
 * on or off follow from that status. The triggers in the config decide whether the process is
 * worded as an automation or as something that runs all the time. The card's own state is whether
 * the runs are open, the mark for a copied address, and the recent runs, which stay in loading
 * until followRuns is called.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { textOf } from "../../../json.ts";
import { AppsApi } from "../../ground/api/apps-api.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { BriefMark } from "../../ground/stores/brief-mark.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { AppComponent, AppTrigger } from "./app-config.ts";
import type { OpenApp } from "./open-app.ts";
import type { AppRuntimeRow } from "./preview-intent.ts";
import type { ProcessRun } from "./process-runs.ts";
import { RecentRuns } from "./recent-runs.ts";
import { runtimeErrorReason, runtimeErrorRecord } from "./runtime-error.ts";

/** What the user sees of one process of an app. It stays as they have left it while other things show. */
export class ProcessCard {
  @observable accessor runsOpen = true;
  readonly recentRuns: RecentRuns;
  private readonly copied = new BriefMark(1500);

  constructor(
    private readonly app: OpenApp,
    readonly name: string,
  ) {
    this.recentRuns = new RecentRuns(app.runtime, app.appId, name);
  }

  get component(): AppComponent | undefined {
    const { uiAndProcessComponents } = this.app.details;
    // The type is compared too, since the list also holds user interfaces. A process that the
    // config doesn't list has no component, hence no triggers, and is treated as one that runs all
    // the time.
    return uiAndProcessComponents.find(
      ({ name, type }) => type === "process" && name === this.name,
    );
  }

  get triggers(): readonly AppTrigger[] {
    return this.component?.triggers ?? [];
  }

  /** It runs now and then, and not all the time. */
  get isTriggered(): boolean {
    return this.triggers.length > 0;
  }

  get status(): string {
    return this.row ? this.statusIn(this.row) : "stopped";
  }

  get statusTooltip(): string {
    if (this.isTriggered) {
      return this.isOn ? t`This automation is on.` : t`This automation is off.`;
    }
    switch (this.status) {
      case "running":
        return t`This process is running.`;
      case "starting":
      case "installing":
        return t`This process is starting.`;
      case "stopping":
        return t`This process is stopping.`;
      case "error":
        return this.errorText;
      default:
        return t`This process is not running.`;
    }
  }

  /** Only what runs all the time has a log of its own; any other has one for each run. */
  get hasLog(): boolean {
    // "error" is included so that the log of a crash can still be opened.
    return !this.isTriggered && ["running", "error"].includes(this.status);
  }

  get logTooltip(): string {
    return this.status === "error"
      ? t`Open logs to see why this process stopped.`
      : t`Open the live log stream for this process.`;
  }

  openLog() {
    // This may be the row of the live process, when the draft is stopped.
    if (this.row) this.app.openLog({ logSourceId: this.row.id, follow: true });
  }

  // ---- its address

  /** Other programs can call it. */
  get hasUrl(): boolean {
    return this.row !== null && this.triggers.some(({ kind }) => kind === "webhook");
  }

  get isUrlCopied(): boolean {
    return this.copied.value !== null;
  }

  async copyUrl(): Promise<void> {
    const { appId, runtime } = this.app;
    try {
      const url = new AppsApi(runtime.api.rpc).getWebhookUrl(appId, this.name);
      // Gets the promise and not its result: with no await before it, the call happens in the same
      // turn as the click, which browsers may demand for writing to the clipboard.
      if (await runtime.copyToClipboard(url)) this.copied.show(this.name);
    } catch (error) {
      runtime.toast.error(failureText(error));
    }
  }

  // ---- runs

  get runs(): readonly ProcessRun[] {
    return this.recentRuns.list;
  }

  get runsLoading(): boolean {
    return this.recentRuns.isLoading;
  }

  /**
   * The caller has to run the returned disposer to end the watch.
   */
  followRuns(): Disposer {
    return this.recentRuns.follow();
  }

  @action toggleRuns() {
    this.runsOpen = !this.runsOpen;
  }

  openRun({ id, startedAt, status }: ProcessRun) {
    const follow = status === "running";
    if (id) this.app.openLog({ logSourceId: id, runId: id, follow, startedAt, runStatus: status });
  }

  // ---- its row

  /** Of the draft, or what users have while that rests. */
  @computed private get row(): AppRuntimeRow | null {
    // Several rows can belong to one process, one for each mode, so the name alone doesn't settle
    // which is meant.
    const rows = this.app.data.runtimeRows.filter(
      ({ component_name, component_type }) =>
        component_type === "process" && component_name === this.name,
    );
    const draft = rows.find(({ mode }) => mode === "preview");
    // A draft in "error" wins over a live process that runs. If the draft is "stopped" and the
    // live one "running", the live row is taken; if both are stopped, it is the draft again.
    if (draft && this.statusIn(draft) !== "stopped") return draft;
    return rows.find((row) => this.statusIn(row) !== "stopped") ?? draft ?? rows[0] ?? null;
  }

  private statusIn(row: AppRuntimeRow): string {
    // Goes through newest instead of reading the field off the row. A missing or empty state
    // counts as "stopped", so callers get a word in any case.
    return textOf(this.app.data.newest(row, "observed_state")) || "stopped";
  }

  private get isOn(): boolean {
    // Any other state counts as on, so an automation in "error" still says that it is on.
    return !["stopped", "disabled"].includes(this.status);
  }

  private get errorText(): string {
    const detail = this.row && this.app.data.newest(this.row, "error_detail");
    const reason = crashText(runtimeErrorReason(detail) ?? "unknown");
    const record = runtimeErrorRecord(detail);
    // Log lines that are blank after trimming give way to the message. Reason "oom" with the line
    // "Heap is full" gives "Out of memory", an empty line and "Heap is full"; with neither text
    // the tooltip refers to the logs.
    const lines = textOf(record?.last_log_lines)?.trim() || textOf(record?.message)?.trim();
    return lines ? `${reason}\n\n${lines}` : t`${reason}. Open logs to see details.`;
  }
}

function crashText(reason: string): string {
  switch (reason) {
    case "crashed":
    case "unknown":
      return t`Crashed`;
    case "killed_by_user":
      return t`Stopped`;
    case "oom":
      return t`Out of memory`;
    case "port_conflict":
      return t`Port in use`;
    case "install_failed":
      return t`Install failed`;
    case "wedged":
      return t`Stuck — restart needed`;
    case "missing_from_snapshot":
      return t`Not running`;
    case "computer_disconnected":
      return t`Computer offline`;
    case "slots_full":
      return t`No free slots`;
    // A reason without a wording here is shown as it came.
    default:
      return reason;
  }
}
