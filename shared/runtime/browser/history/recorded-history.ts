import {
  deleteHistoryUrl,
  deleteHistoryVisitsForUrl,
  insertHistoryVisit,
  updateHistoryLooks,
  type VisitRecord,
} from "../../../sync/queries/browser-visits.ts";
import { selectWaitingRows } from "../../../sync/queries/upload-queue.ts";
import { webAddress } from "../../../url/web-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitWhileUploading } from "../../ground/db/while-uploading.ts";
import type { LatePart } from "../../ground/stores/late-part.ts";
import type { HistoryMonths } from "./history-months.ts";
import type { HistorySuggestions } from "./history-suggestions.ts";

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

/** The part of the history's store that writes: what the web pages of a window visit, and what the user takes out. */
export class RecordedHistory {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly months: HistoryMonths,
    private readonly suggestions: LatePart<HistorySuggestions>,
  ) {}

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
    this.suggestions.current?.renew();
  }

  /** With all their visits. */
  async deleteUrls(ids: readonly string[]): Promise<void> {
    await writeAll(
      this.runtime.db,
      ids.flatMap((id) => [deleteHistoryVisitsForUrl(id), deleteHistoryUrl(id)]),
    );
    this.suggestions.current?.renew();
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
