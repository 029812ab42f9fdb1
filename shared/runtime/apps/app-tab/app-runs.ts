import { observable, observableRef, runInAction } from "mobx";
import { selectNewestProcessRun } from "../../../sync/queries/apps.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AppsApi } from "../../ground/api/apps-api.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { type ProcessRun, readProcessRuns } from "./process-runs.ts";

/** The runs of an app's processes. The service lists them all at once, so the cards of the processes share them. */
export class AppRuns {
  /** The newest first. */
  @observableRef accessor list: readonly ProcessRun[] = [];
  @observable accessor isLoading = true;
  private followers = 0;
  private stopWatch: Disposer | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly appId: string,
  ) {}

  /** Keeps them up to date until all who follow have ended that. */
  follow(): Disposer {
    this.followers++;
    this.stopWatch ??= this.runtime.db.watchQuery(
      () => selectNewestProcessRun(this.appId),
      () => void this.load(),
      runInAction,
    );
    return () => {
      this.followers--;
      if (this.followers > 0) return;
      this.stopWatch?.();
      this.stopWatch = null;
    };
  }

  private async load() {
    // Without an answer those that are known stay.
    const { rpc } = this.runtime.api;
    const answer = await new AppsApi(rpc).getProcessRuns(this.appId).catch(() => null);
    runInAction(() => {
      if (answer) this.list = readProcessRuns(answer);
      this.isLoading = false;
    });
  }
}
