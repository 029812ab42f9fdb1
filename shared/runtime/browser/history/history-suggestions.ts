import { action, observable, observableRef } from "mobx";
import { foldLetters, keepFolded } from "../../../fold-letters.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectSuggestedPages } from "../../../sync/queries/browser-visits.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readRows } from "../../ground/db/read-rows.ts";

export interface SuggestedPage {
  url: string;
  title: string | null;
  faviconUrl: string | null;
  score: number;
  typedCount: number;
  visitCount: number;
  lastVisitTime: number;
}

const dayMs = 86_400_000;
/** A page that was never typed and seldom visited is offered for so long. */
const passingMs = 3 * dayMs;
const tierScore = 10_000;

/** The pages that are offered while an address is typed. They are read when somebody begins to type. */
export class HistorySuggestions {
  @observableRef private accessor pages: readonly SqlRow[] = [];
  private spaceId: string | null = null;
  private isStale = true;
  @observable private accessor renewals = 0;

  constructor(private readonly runtime: AppRuntime) {}

  /** Pages have come or gone: who types now or next has them read anew. */
  @action renew() {
    this.isStale = true;
    this.renewals++;
  }

  close() {}

  suggest(query: string, limit: number): SuggestedPage[] {
    const wanted = foldLetters(query.trim());
    const { pages } = this;
    void this.renewals;
    if (this.isStale) void this.read();
    const now = Date.now();
    if (!wanted || this.spaceId !== this.runtime.space.currentSpaceId) return [];
    return pages
      .flatMap((row) => {
        const tier = matchTier(row, wanted);
        return tier > 0 ? suggestionOf(row, tier, now) : [];
      })
      .sort(bestFirst)
      .slice(0, limit);
  }

  private async read() {
    this.isStale = false;
    const { db, space } = this.runtime;
    const { currentSpaceId } = space;
    const query = selectSuggestedPages(currentSpaceId, Date.now() - passingMs);
    const rows = await readRows(db, query).catch(() => null);
    if (rows) this.take(rows, currentSpaceId);
    else this.isStale = true;
  }

  @action private take(rows: readonly SqlRow[], spaceId: string | null) {
    this.spaceId = spaceId;
    this.pages = rows;
  }
}

const nameOf = keepFolded(({ title }: SqlRow) => String(title ?? ""));
const addressOf = keepFolded(({ url }: SqlRow) => String(url));

/** How well a page fits: its address begins so, a word of its title does, or it holds the text somewhere. */
function matchTier(row: SqlRow, wanted: string): number {
  const name = nameOf(row);
  const address = addressOf(row);
  const host = address.replace(/^https?:\/\/(www\.)?/, "");
  if (address.startsWith(wanted) || host.startsWith(wanted)) return 3;
  if (name.startsWith(wanted) || name.includes(` ${wanted}`)) return 2;
  return name.includes(wanted) || address.includes(wanted) ? 1 : 0;
}

function suggestionOf(row: SqlRow, tier: number, now: number): SuggestedPage {
  const [typedCount, visitCount] = [Number(row.typed_count), Number(row.visit_count)];
  const lastVisitTime = Number(row.last_visit_time);
  const daysAgo = Math.max(0, now - lastVisitTime) / dayMs;
  const frequency = Math.min(tierScore - 1, (100 * (visitCount + 2 * typedCount)) / (1 + daysAgo));
  return {
    url: String(row.url),
    title: row.title as string | null,
    faviconUrl: row.favicon_url as string | null,
    score: tier * tierScore + frequency,
    typedCount,
    visitCount,
    lastVisitTime,
  };
}

function bestFirst(a: SuggestedPage, b: SuggestedPage): number {
  const tierOf = ({ score }: SuggestedPage) => Math.floor(score / tierScore);
  const isTyped = ({ typedCount }: SuggestedPage) => Number(typedCount > 0);
  return tierOf(b) - tierOf(a) || isTyped(b) - isTyped(a) || b.score - a.score;
}
