import { observable, observableRef, runInAction } from "mobx";
import { selectNewestProcessRuns } from "../../../sync/queries/apps.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AppsApi } from "../../ground/api/apps-api.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { type ProcessRun, readProcessRuns } from "./process-runs.ts";

/** The last times that a process of an app has run, as the service lists them. */
export class RecentRuns {
  /** The newest first. */
  @observableRef accessor list: readonly ProcessRun[] = [];
  @observable accessor isLoading = true;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly appId: string,
    private readonly processName: string,
  ) {}

  /** Keeps them up to date until that is ended. */
  follow(): Disposer {
    return this.runtime.db.watchQuery(
      () => selectNewestProcessRuns(this.appId, this.processName),
      () => void this.load(),
      runInAction,
    );
  }

  private async load() {
    // Without an answer those that are known stay.
    const api = new AppsApi(this.runtime.api.rpc);
    const answer = await api.getProcessRuns(this.appId, this.processName).catch(() => null);
    runInAction(() => {
      if (answer) this.list = readProcessRuns(answer);
      this.isLoading = false;
    });
  }
}
