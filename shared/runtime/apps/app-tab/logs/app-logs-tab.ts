import { t } from "@lingui/core/macro";
import { action, observableRef } from "mobx";
import type { AppLogsTabConfig } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { TabIcon } from "../../../ground/icons/tab-icon.ts";
import { SearchableTab } from "../../../workspace/find/searchable-tab.ts";
import type { PaletteAction } from "../../../workspace/palette/palette-records.ts";
import type { TabBase } from "../../../workspace/tabs/open-tab.ts";
import type { AppLog } from "./app-log.ts";

/** The output of an app's process, of one of its runs or of a deployment, as the panes hold it. */
export class AppLogsTab extends SearchableTab implements TabBase<"app-logs"> {
  readonly type = "app-logs";
  readonly config: AppLogsTabConfig;
  /** Null until the tab is first shown. */
  @observableRef accessor log: AppLog | null = null;

  constructor(id: string, config: AppLogsTabConfig, runtime: AppRuntime) {
    super(id, runtime);
    this.config = { ...config, startedAt: config.startedAt ?? Date.now() };
  }

  dispose() {
    this.closeFind();
    this.log?.stopLiveStream();
  }

  /** The code of the log comes with its view. */
  @action open(Log: new (tab: AppLogsTab) => AppLog) {
    this.log ??= new Log(this);
  }

  get title(): string {
    const { deployJobId, follow, runId = "" } = this.config;
    const appName = this.config.appName || t`Process`;
    if (deployJobId) return t`${appName} · Deploy ${{ id: deployJobId.slice(0, 6) }}`;
    return follow ? t`${appName} · Logs` : t`${appName} · Run ${{ id: runId.slice(0, 6) }}`;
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
    return this.findCommands("app-logs", t`Find in log`);
  }
}
