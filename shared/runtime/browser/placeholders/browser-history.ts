/*
 * Offers a history that is ready at once and has no rows, so readers find it empty rather than
 * still loading.
 */
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

export interface HistoryRow {
  url: string;
  title: string | null;
  favicon_url: string | null;
  last_visit_time: number;
  visit_count: number;
  hidden: number | boolean;
}

export class BrowserHistoryPlaceholder extends EmptyModule {
  readonly recentRows: readonly HistoryRow[] = [];
  readonly isReady: boolean = true;
}
