import { action, computed, observable, observableRef, runInAction } from "mobx";
import { textOf } from "../../../../json.ts";
import { selectDeployJob } from "../../../../sync/queries/apps.ts";
import { type AppLogLine, appLogLines } from "../../../../types/app-preview.ts";
import { retryDelayMs } from "../../../conversation/thread/connection/next-step.ts";
import { AppsApi } from "../../../ground/api/apps-api.ts";
import type { LogReader, LogStream } from "../../../ground/api/log-stream.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { AppLogsTab } from "./app-logs-tab.ts";
import { LogFinder } from "./log-finder.ts";

const deployLogLines = 5000;

/** Begins the source of a log that only the samples of an app have. */
export const sampleLogPrefix = "mock:deploy:";

/** How a log names the states of a release. */
const deployStatuses: Partial<Record<string, string>> = {
  queued: "running",
  running: "running",
  succeeded: "success",
  failed: "error",
  cancelled: "interrupted",
};

/** A line as the view draws it: the same object until something in it changes. */
export interface ShownLogLine extends AppLogLine {
  /** Stays the same when older ones go. */
  number: number;
  hasFindMatch: boolean;
  activeFindMatch: boolean;
}

/** What a tab of logs shows. */
export class AppLog {
  /** There is a log, and what is new in it comes. */
  @observable accessor connected = false;
  /** No more will come. */
  @observable accessor streamEnded = false;
  /** Why the log could not be read to its end. One that is followed is asked for again. */
  @observable accessor failure: string | null = null;
  @observableRef private accessor lines: readonly ShownLogLine[] = [];
  /** A release may end while its log is open. */
  @observable private accessor deployStatus: string | null = null;
  private unwatchDeploy: Disposer | null = null;
  private lineCount = 0;
  private stream: LogStream | null = null;
  /** How often it has broken off since something new came. */
  private failures = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private readonly finder: LogFinder;

  constructor(private readonly tab: AppLogsTab) {
    this.finder = new LogFinder(tab.find, () => this.lines);
    tab.setFindAdapter(this.finder);
  }

  get title(): string {
    return this.tab.title;
  }

  get follow(): boolean {
    return this.tab.config.follow;
  }

  get runStatus(): string | null {
    return this.deployStatus ?? this.tab.config.runStatus ?? null;
  }

  get startedAt(): number {
    return this.tab.config.startedAt ?? 0;
  }

  @computed get displayLines(): readonly ShownLogLine[] {
    const { activeLine, matchingLines } = this.finder;
    if (matchingLines.size === 0) return this.lines;
    return this.lines.map((line) => {
      const activeFindMatch = line.number === activeLine;
      return matchingLines.has(line.number)
        ? { ...line, hasFindMatch: true, activeFindMatch }
        : line;
    });
  }

  /** A recorded log that has been read to its end is not read again. */
  @action startLiveStream() {
    const { appId, deployJobId, follow, logSourceId } = this.tab.config;
    if (logSourceId.startsWith(sampleLogPrefix)) return void this.showSample(logSourceId);
    if (deployJobId) this.unwatchDeploy ??= this.watchDeploy(deployJobId);
    const isWhole = !follow && this.streamEnded && this.failure === null;
    if (this.stream || isWhole) return;
    clearTimeout(this.retry);
    this.streamEnded = false;
    const apps = new AppsApi(this.tab.runtime.api.rpc);
    const reader = this.createReader();
    this.stream = deployJobId
      ? apps.streamDeployLogs(appId, deployJobId, reader)
      : apps.streamLogSource(appId, logSourceId, follow, reader);
  }

  @action stopLiveStream() {
    clearTimeout(this.retry);
    this.unwatchDeploy?.();
    this.unwatchDeploy = null;
    this.stream?.close();
    this.stream = null;
    this.connected = false;
  }

  private async showSample(sourceId: string): Promise<void> {
    const { sampleLog } = await import("../review/sample-release.ts");
    runInAction(() => {
      this.add(sampleLog(sourceId.slice(sampleLogPrefix.length)), []);
      this.streamEnded = true;
    });
  }

  private watchDeploy(jobId: string): Disposer {
    return this.tab.runtime.db.watchQuery(
      () => selectDeployJob(jobId),
      ([row]) => {
        this.deployStatus = deployStatuses[textOf(row?.status) ?? ""] ?? null;
      },
      runInAction,
    );
  }

  private createReader(): LogReader {
    // Each stream begins with the lines that there are, so the first ones replace those of the stream before.
    let isFirst = true;
    return {
      onLines: action((lines: AppLogLine[]) => {
        this.connected = true;
        this.failure = null;
        if (!isFirst) this.failures = 0;
        this.add(lines, isFirst ? [] : this.lines);
        isFirst = false;
      }),
      onEnd: action((failure: string | null) => {
        this.stream = null;
        this.connected = false;
        this.streamEnded = true;
        this.failure = failure;
        const { deployJobId, runId } = this.tab.config;
        // Only a run or a deployment ends. The log of a part breaks off, with its computer for one.
        const isOver = failure === null && (runId ?? deployJobId) !== undefined;
        if (!(this.follow || deployJobId) || isOver) return;
        this.retry = setTimeout(() => this.startLiveStream(), retryDelayMs(++this.failures));
      }),
    };
  }

  private add(lines: AppLogLine[], before: readonly ShownLogLine[]) {
    const limit = this.tab.config.deployJobId ? deployLogLines : appLogLines;
    const unmarked = { hasFindMatch: false, activeFindMatch: false };
    const added = lines.map((line) => ({ ...line, ...unmarked, number: this.lineCount++ }));
    this.lines = [...before, ...added].slice(-limit);
    this.finder.take(added, this.lines[0]?.number ?? 0);
  }
}
