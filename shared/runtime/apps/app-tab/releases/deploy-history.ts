import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectDeployJobs } from "../../../../sync/queries/apps.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { type DeployJob, deployJobOf, isOpenJob } from "./deploy-job.ts";

const pageSize = 10;

/** The releases of an app. However many there were, only those that show are read. */
export class DeployHistory {
  @observableRef accessor rows: readonly SqlRow[] = [];
  @observable private accessor visibleCount = pageSize;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly appId: string,
  ) {}

  init() {
    this.disposers.add(
      this.runtime.db.watchQuery(
        // One more tells whether there are more.
        () => selectDeployJobs(this.appId, this.visibleCount + 1),
        (rows) => {
          this.rows = rows;
        },
        runInAction,
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** The newest first. */
  @computed get jobs(): readonly DeployJob[] {
    return this.rows.map(deployJobOf);
  }

  get newest(): DeployJob | null {
    return this.jobs[0] ?? null;
  }

  /** The job that waits or runs. An app has one at a time. */
  get open(): DeployJob | null {
    return this.jobs.find(isOpenJob) ?? null;
  }

  /** Releases before the newest, as far as they show. */
  get earlier(): readonly DeployJob[] {
    return this.jobs.slice(1, this.visibleCount);
  }

  get hasMore(): boolean {
    return this.jobs.length > this.visibleCount;
  }

  @action showMore() {
    this.visibleCount += pageSize;
  }
}
