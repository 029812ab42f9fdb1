import type { SqlRow } from "../../../sync/engine.ts";
import { selectRecentHistoryUrls } from "../../../sync/queries/browser-history.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { HistoryMonths } from "./history-months.ts";

/** A page that the user has visited in a space, on whichever device. */
export interface HistoryRow extends SqlRow {
  id: string;
  url: string;
  title: string | null;
  favicon_url: string | null;
  visit_count: number;
  typed_count: number;
  last_visit_time: number;
  hidden: number;
}

const watchedRows = 50;

/** The web pages that the user has visited. They are read when somebody first asks for them. */
export class VisitedPages implements RuntimeModule {
  protected readonly months: HistoryMonths;
  private readonly recent: SpaceRows<HistoryRow>;
  private readonly disposers = new Disposers();
  private isHeld = false;

  constructor(protected readonly runtime: AppRuntime) {
    this.months = new HistoryMonths(runtime);
    this.recent = new SpaceRows(runtime, (spaceId) =>
      selectRecentHistoryUrls(spaceId, watchedRows),
    );
  }

  init() {}

  close() {
    this.disposers.dispose();
    this.isHeld = false;
    this.months.close();
    this.recent.close();
  }

  /** The newest first, none of them hidden. */
  get recentRows(): readonly HistoryRow[] {
    this.holdMonths();
    return this.recent.rows;
  }

  get isReady(): boolean {
    return this.recent.isRead;
  }

  /** Not before the start is over: what the device has shows without them. */
  protected holdMonths() {
    if (this.isHeld) return;
    this.isHeld = true;
    this.disposers.add(whenIdle(() => this.months.hold()));
  }
}
