import { computed } from "mobx";
import { countHistoryUrls } from "../../../sync/queries/browser-history.ts";
import {
  deleteHistoryUrl,
  deleteHistoryVisitsForUrl,
  insertHistoryVisit,
  selectHistoryUrls,
  updateHistoryLooks,
  type VisitRecord,
} from "../../../sync/queries/browser-visits.ts";
import { selectWaitingRows } from "../../../sync/queries/upload-queue.ts";
import { webAddress } from "../../../url/web-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitWhileUploading } from "../../ground/db/while-uploading.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { RecentItem } from "../../workspace/recents/recent-item.ts";
import type { HistorySuggestions, SuggestedPage } from "./history-suggestions.ts";
import { type HistoryRow, VisitedPages } from "./visited-pages.ts";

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

const shownRows = 10;

/** The history as the web pages of a window write it, and as the user takes pages out of it. */
export class RecordedHistory extends VisitedPages {
  private readonly total: SpaceRows;
  private readonly suggestions: LatePart<HistorySuggestions>;

  constructor(runtime: AppRuntime) {
    super(runtime);
    this.total = new SpaceRows(runtime, (spaceId) => countHistoryUrls(spaceId));
    this.suggestions = new LatePart(async () => {
      const { HistorySuggestions } = await import("./history-suggestions.ts");
      return new HistorySuggestions(runtime);
    });
  }

  override close() {
    super.close();
    this.total.close();
    this.suggestions.close();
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
}
