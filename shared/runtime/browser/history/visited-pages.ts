import { computed } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  countHistoryUrls,
  deleteHistoryUrl,
  deleteHistoryVisitsForUrl,
  insertHistoryVisit,
  selectHistoryUrls,
  selectRecentHistoryUrls,
  updateHistoryLooks,
  type VisitRecord,
} from "../../../sync/queries/browser-history.ts";
import { selectWaitingRows } from "../../../sync/queries/upload-queue.ts";
import { webAddress } from "../../../url/link-checks.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitWhileUploading } from "../../ground/db/while-uploading.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { RecentItem } from "../../workspace/recents/recent-item.ts";
import { HistoryMonths } from "./history-months.ts";
import type { HistorySuggestions, SuggestedPage } from "./history-suggestions.ts";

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

export type VisitTransition = "link" | "typed" | "reload" | "back_forward";

export interface Visit {
  url: string;
  title?: string | null;
  faviconUrl?: string | null;
  transition: VisitTransition;
  browserTabId?: string | null;
  /** By default the open one. */
  spaceId?: string | null;
  /** By default it is now. */
  arrivedAt?: number;
}

const watchedRows = 50;
const shownRows = 10;

/** The web pages that the user has visited. They are read when somebody first asks for them. */
export class VisitedPages implements RuntimeModule {
  protected readonly months: HistoryMonths;
  private readonly recent: SpaceRows<HistoryRow>;
  private readonly total: SpaceRows;
  private readonly suggestions: LatePart<HistorySuggestions>;
  private readonly disposers = new Disposers();
  private isHeld = false;

  constructor(protected readonly runtime: AppRuntime) {
    this.months = new HistoryMonths(runtime);
    this.recent = new SpaceRows(runtime, (spaceId) =>
      selectRecentHistoryUrls(spaceId, watchedRows),
    );
    this.total = new SpaceRows(runtime, (spaceId) => countHistoryUrls(spaceId));
    this.suggestions = new LatePart(async () => {
      const { HistorySuggestions } = await import("./history-suggestions.ts");
      return new HistorySuggestions(runtime);
    });
  }

  init() {}

  close() {
    this.disposers.dispose();
    this.isHeld = false;
    this.months.close();
    this.recent.close();
    this.total.close();
    this.suggestions.close();
  }

  /** The newest first, none of them hidden. */
  get recentRows(): readonly HistoryRow[] {
    this.holdMonths();
    return this.recent.rows;
  }

  get isReady(): boolean {
    return this.recent.isRead;
  }

  @computed get recentUrls(): readonly HistoryRow[] {
    return this.recentRows.slice(0, shownRows);
  }

  get totalUrlCount(): number {
    this.holdMonths();
    return Number(this.total.rows[0]?.count ?? 0);
  }

  suggest(query: string, limit = 8): SuggestedPage[] {
    const { current } = this.suggestions;
    if (!current) this.suggestions.open().catch(() => {});
    return current?.suggest(query, limit) ?? [];
  }

  /** Only of what lies on the web. */
  async recordVisit(visit: Visit): Promise<void> {
    const record = this.recordOf(visit);
    if (!record) return;
    this.months.hold();
    await writeAll(this.runtime.db, insertHistoryVisit(record));
    this.suggestions.current?.renew();
  }

  /** What a page that was visited calls itself by now. */
  async renamePage(visit: Visit): Promise<void> {
    const record = this.recordOf(visit);
    if (record) await this.runtime.db.execute(...updateHistoryLooks(record));
  }

  /** With all its visits. */
  deleteUrl(id: string): Promise<void> {
    return this.deleteUrls([id]);
  }

  /** Done by the service, which alone knows all visits. Without bounds all history of the space goes. */
  async clearHistory(from?: number, to?: number): Promise<void> {
    const { api, db, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    // What arrives later would stay.
    await waitWhileUploading(this.runtime, async () => {
      const waiting = await db.getAll(...selectWaitingRows());
      return waiting.filter(({ name }) => String(name).startsWith("browser_history_")).length;
    });
    const request = { param: { spaceId }, query: { from, to } };
    await expectOkResponse(api.rpc.delete("/spaces/:spaceId/browsers/history", request));
    const [start, end] = [from ?? 0, to ?? Number.POSITIVE_INFINITY];
    this.forget(({ timestamp }) => timestamp >= start && timestamp <= end);
  }

  protected async deleteUrls(ids: readonly string[]): Promise<void> {
    const { db } = this.runtime;
    const pages = await db.getAll(...selectHistoryUrls(ids));
    await writeAll(
      db,
      ids.flatMap((id) => [deleteHistoryVisitsForUrl(id), deleteHistoryUrl(id)]),
    );
    const urls = new Set(pages.map(({ url }) => url));
    this.forget(({ id }) => urls.has(id));
  }

  /** What else is kept of the same pages. */
  private forget(isGone: (site: RecentItem) => boolean) {
    this.suggestions.current?.renew();
    this.runtime.recents.forgetSites(isGone);
  }

  private recordOf(visit: Visit): VisitRecord | null {
    const { session, space } = this.runtime;
    const spaceId = visit.spaceId ?? space.currentSpaceId;
    const userId = session.user?.id;
    if (!spaceId || !userId || !webAddress(visit.url)) return null;
    return {
      spaceId,
      userId,
      url: visit.url,
      title: visit.title || null,
      faviconUrl: visit.faviconUrl || null,
      time: visit.arrivedAt ?? Date.now(),
      transition: visit.transition,
      browserTabId: visit.browserTabId ?? null,
    };
  }

  /** Not before the start is over: what the device has shows without them. */
  private holdMonths() {
    if (this.isHeld) return;
    this.isHeld = true;
    this.disposers.add(whenIdle(() => this.months.hold()));
  }
}
