import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { APP_LOG_LINES, type AppLogLine } from "../../../types/app-preview.ts";
import type { PanelRect } from "../../../types/overlay.ts";
import type { AppLogsTabConfig } from "../../../types/tab-config.ts";
import { AppsApi } from "../../api/apps-api.ts";
import type { LogReader, LogStream } from "../../api/log-stream.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { FindBarStore } from "../../find/find-bar-store.ts";
import { findCommands } from "../../find/find-commands.ts";
import type { TabIcon } from "../../icons/tab-icon.ts";
import type { PaletteAction } from "../../palette/palette-records.ts";
import type { TabBase } from "../../tabs/open-tab.ts";
import { LogFinder } from "./log-finder.ts";

const DEPLOY_LOG_LINES = 5000;

interface NumberedLine extends AppLogLine {
  number: number;
}

/** A line as the view draws it. Its id stays the same when older ones go. */
export interface ShownLogLine extends AppLogLine {
  id: string;
  hasFindMatch: boolean;
  activeFindMatch: boolean;
}

/** The output of an app's process, of one of its runs or of a deployment, as the panes hold it. */
export class AppLogsTab implements TabBase<"app-logs"> {
  readonly type = "app-logs";
  readonly find = new FindBarStore();
  readonly config: AppLogsTabConfig;
  /** There is a log, and what is new in it comes. */
  @observable accessor connected = false;
  /** No more will come. */
  @observable accessor streamEnded = false;
  /** Why the log could not be read to its end. */
  @observable accessor failure: string | null = null;
  /** Set by the view: where the find bar goes when a command opens it. */
  measureFindAnchor?: () => PanelRect | undefined;
  @observableRef private accessor lines: readonly NumberedLine[] = [];
  private lineCount = 0;
  private stream: LogStream | null = null;
  private readonly finder = new LogFinder(this.find, () => this.lines);

  constructor(
    readonly id: string,
    config: AppLogsTabConfig,
    readonly runtime: AppRuntime,
  ) {
    this.config = { ...config, startedAt: config.startedAt ?? Date.now() };
    this.find.setDriver(this.finder);
  }

  dispose() {
    this.closeFind();
    this.stopLiveStream();
  }

  // ---- what the tab is to its list

  get title(): string {
    const { deployJobId, follow, runId = "" } = this.config;
    const appName = this.config.appName || t`Process`;
    if (deployJobId) return t`${appName} · Deploy ${deployJobId.slice(0, 6)}`;
    return follow ? t`${appName} · Logs` : t`${appName} · Run ${runId.slice(0, 6)}`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`Logs`;
  }

  get tabIcon(): TabIcon {
    return { kind: "static", icon: "logs" };
  }

  get actions(): PaletteAction[] {
    return findCommands({
      idPrefix: "app-logs",
      startLabel: t`Find in log`,
      find: this.find,
      canStart: () => this.runtime.panes.isActivePaneTab(this.id),
      onStart: () => this.openFind(this.measureFindAnchor?.()),
      onEnd: () => this.closeFind(),
    });
  }

  // ---- the log

  get follow(): boolean {
    return this.config.follow;
  }

  get runStatus(): string | null {
    return this.config.runStatus ?? null;
  }

  get startedAt(): number {
    return this.config.startedAt ?? 0;
  }

  @computed get displayLines(): readonly ShownLogLine[] {
    const { activeLine, matchingLines } = this.finder;
    return this.lines.map(({ number, ...line }) => ({
      ...line,
      id: String(number),
      hasFindMatch: matchingLines.has(number),
      activeFindMatch: number === activeLine,
    }));
  }

  /** A recorded log that has been read to its end is not read again. */
  @action startLiveStream() {
    const { appId, deployJobId, follow, logSourceId } = this.config;
    const isWhole = !follow && this.streamEnded && this.failure === null;
    if (this.stream || isWhole) return;
    this.streamEnded = false;
    this.failure = null;
    const apps = new AppsApi(this.runtime.api.rpc);
    const reader = this.createReader();
    this.stream = deployJobId
      ? apps.streamDeployLogs(appId, deployJobId, reader)
      : apps.streamLogSource(appId, logSourceId, follow, reader);
  }

  @action stopLiveStream() {
    this.stream?.close();
    this.stream = null;
    this.connected = false;
  }

  private createReader(): LogReader {
    // Each stream begins with the lines that there are, so the first ones replace those of the stream before.
    let isFirst = true;
    return {
      onLines: action((lines: AppLogLine[]) => {
        this.connected = true;
        this.add(lines, isFirst ? [] : this.lines);
        isFirst = false;
      }),
      onEnd: action((failure: string | null) => {
        this.stream = null;
        this.connected = false;
        this.streamEnded = true;
        this.failure = failure;
      }),
    };
  }

  private add(lines: AppLogLine[], before: readonly NumberedLine[]) {
    const limit = this.config.deployJobId ? DEPLOY_LOG_LINES : APP_LOG_LINES;
    const added = lines.map((line) => ({ ...line, number: this.lineCount++ }));
    this.lines = [...before, ...added].slice(-limit);
    this.finder.refresh();
  }

  // ---- finding

  openFind(anchor = this.measureFindAnchor?.()) {
    this.runtime.findOverlay.openBar(this, anchor);
  }

  closeFind() {
    this.runtime.findOverlay.closeBar(this);
  }

  repositionFind(anchor: PanelRect) {
    const { findOverlay } = this.runtime;
    if (this.find.open && findOverlay.activeTarget === this) findOverlay.reposition(anchor);
  }
}
