import { action, observable, runInAction, when } from "mobx";
import { selectPageOfMonth } from "../../../sync/queries/browser-history.ts";
import { monthBucket } from "../../../sync/time-buckets.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { currentSpaceScope } from "../../conversation/thread/history/paginators.ts";
import { readRows } from "../../ground/db/read-rows.ts";
import { BucketPaginator } from "../../ground/sync/bucket-paginator.ts";

const keptMonths = 6;
/** After a year without a page nothing older is looked for. */
const maxEmptyMonths = 12;

/** Has the service send the pages of the last months, and older ones to who goes on. */
export class HistoryMonths {
  @observable accessor isLoadingOlder = false;
  @observable private accessor emptyMonths = 0;
  private heldMonths = keptMonths;
  private isShown = false;
  private paginator: BucketPaginator | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  get hasOlder(): boolean {
    return this.emptyMonths < maxEmptyMonths;
  }

  /** Also to call as time goes on: without its month a new page would not stay on the device. */
  hold() {
    this.paginator ??= new BucketPaginator({
      runtime: this.runtime,
      definitionId: "browserHistoryUrlsByMonth",
      paramsFor: (month) => ({ month_bucket: month }),
      scope: () => currentSpaceScope(this.runtime),
      intent: () => "background",
      protectWhile: () => this.isShown,
    });
    this.paginator.setActive(lastMonths(this.heldMonths, Date.now()), this.heldMonths);
  }

  enter() {
    this.isShown = true;
    this.hold();
  }

  /** Keeps what any start may need. */
  @action leave() {
    this.isShown = false;
    this.heldMonths = keptMonths;
    this.emptyMonths = 0;
    if (this.paginator) this.hold();
  }

  /** Goes back in time until there is a month with pages. */
  async loadOlder(): Promise<void> {
    if (this.isLoadingOlder) return;
    runInAction(() => {
      this.isLoadingOlder = true;
    });
    while (this.isShown && this.hasOlder) {
      this.heldMonths++;
      this.hold();
      if (await this.hasPages(lastMonths(this.heldMonths, Date.now()).at(-1) as string)) break;
      runInAction(() => this.emptyMonths++);
    }
    runInAction(() => {
      this.isLoadingOlder = false;
    });
  }

  close() {
    this.leave();
    this.paginator?.dispose();
    this.paginator = null;
  }

  private async hasPages(month: string): Promise<boolean> {
    const isPending = () => this.paginator?.statusFor(month) === "pending";
    await when(() => !isPending());
    const { db, space } = this.runtime;
    const rows = await readRows(db, selectPageOfMonth(space.currentSpaceId, month));
    if (rows.length > 0) runInAction(() => (this.emptyMonths = 0));
    return rows.length > 0;
  }
}

/** The newest first. */
function lastMonths(count: number, now: number): string[] {
  const today = new Date(now);
  return Array.from({ length: count }, (_, back) =>
    monthBucket(Date.UTC(today.getUTCFullYear(), today.getUTCMonth() - back)),
  );
}
