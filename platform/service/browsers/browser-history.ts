import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";

export interface HistorySpan {
  /** In milliseconds, both included. */
  from?: number;
  to?: number;
}

/** What is removed together, which takes some milliseconds. */
const pieceRows = 300;

/** The web pages that users have visited, each with their visits. Their devices tell of them, in any order. */
export class BrowserHistory implements UploadRules {
  constructor(private readonly parts: Pick<ServiceParts, "database" | "rows" | "turns">) {}

  /** Devices count from what they know of a page, and none knows all. */
  amend({ table, before, values, previous }: RowUpload, after: SqlRow): SqlRow | "ignore" {
    if (table === "browser_history_visits") {
      // The page may be deleted on another device.
      const page = this.parts.rows.read("browser_history_urls", String(after.history_url_id));
      return page ? after : "ignore";
    }
    if (table !== "browser_history_urls" || !before) return after;
    const sum = (column: string) => {
      const added = Number(values[column]) - Number(previous?.[column] ?? 0);
      return column in values ? Number(before[column] ?? 0) + added : (before[column] ?? null);
    };
    return {
      ...after,
      created_at: before.created_at ?? null,
      last_visit_time: Math.max(Number(before.last_visit_time), Number(after.last_visit_time)),
      visit_count: sum("visit_count"),
      typed_count: sum("typed_count"),
    };
  }

  follow(uploads: RowUpload[]) {
    for (const { table, op, id } of uploads) {
      if (table !== "browser_history_urls" || op !== "DELETE") continue;
      const sql = "SELECT id FROM browser_history_visits WHERE history_url_id = ?";
      this.removeVisits(this.parts.database.all(sql, [id]));
    }
  }

  /**
   * Without a span all of it goes. Of a page that was also visited at other times, those visits stay. Goes back from the
   * newest visit, so that what is visited meanwhile stays too.
   */
  async clear(userId: string, spaceId: string, { from, to }: HistorySpan): Promise<void> {
    const { database, turns } = this.parts;
    const owner = [spaceId, userId];
    const visitedOtherwise = new Set<string>();
    let last = to ?? Number.MAX_SAFE_INTEGER;
    const removeNext = () => {
      const visits = database.all(
        `SELECT id, history_url_id, visit_time FROM browser_history_visits
         WHERE space_id = ? AND user_id = ? AND visit_time BETWEEN ? AND ?
         ORDER BY visit_time DESC LIMIT ?`,
        [...owner, from ?? 0, last, pieceRows],
      );
      this.removeVisits(visits);
      for (const id of new Set(visits.map(({ history_url_id }) => String(history_url_id)))) {
        // To count the visits of a page takes long where there are many, so that is done once.
        if (this.isVisited(id)) visitedOtherwise.add(id);
        else this.countVisits(id);
      }
      last = Number(visits.at(-1)?.visit_time);
      return visits.length === pieceRows;
    };
    for (let isLeft = true; isLeft; ) {
      isLeft = await turns.take(() => database.transaction(removeNext));
    }
    const isAll = from === undefined && to === undefined;
    const ownPages = "SELECT id FROM browser_history_urls WHERE space_id = ? AND user_id = ?";
    const pages = isAll
      ? database.all(ownPages, owner).map(({ id }) => String(id))
      : [...visitedOtherwise];
    for (let start = 0; start < pages.length; start += pieceRows) {
      const piece = pages.slice(start, start + pieceRows);
      await turns.take(() =>
        database.transaction(() => {
          for (const id of piece) this.countVisits(id);
        }),
      );
    }
  }

  private isVisited(pageId: string): boolean {
    const sql = "SELECT 1 FROM browser_history_visits WHERE history_url_id = ? LIMIT 1";
    return this.parts.database.all(sql, [pageId]).length > 0;
  }

  /** A page without any goes. */
  private countVisits(pageId: string) {
    const [counts] = this.parts.database.all(
      `SELECT count(*) AS visit_count, sum(transition = 'typed') AS typed_count,
         max(visit_time) AS last_visit_time
       FROM browser_history_visits WHERE history_url_id = ?`,
      [pageId],
    );
    const isLeft = Boolean(counts?.visit_count);
    this.parts.rows.write("browser_history_urls", pageId, isLeft ? (counts as SqlRow) : null);
  }

  private removeVisits(visits: Record<string, unknown>[]) {
    for (const { id } of visits) this.parts.rows.write("browser_history_visits", String(id), null);
  }
}
