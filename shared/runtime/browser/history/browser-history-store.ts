import { plural, t } from "@lingui/core/macro";
import { action, compareStructural, computed, observable, observableRef, runInAction } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { countHistoryUrls, selectHistoryUrlsPage } from "../../../sync/queries/browser-history.ts";
import type { Query } from "../../../sync/queries/sql.ts";
import { linkHostname } from "../../../url/web-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import { SelectionModel } from "../../ground/stores/selection-model.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { groupByTime } from "../time-groups.ts";
import { type HistoryRange, historyClearRange } from "./history-ranges.ts";
import type { HistorySuggestions, SuggestedPage } from "./history-suggestions.ts";
import { RecordedHistory, type Visit } from "./recorded-history.ts";
import { type HistoryRow, VisitedPages } from "./visited-pages.ts";

export type HistoryAction = "open-new-tab" | "copy-url" | "remove";

export type HistoryItem =
  | { kind: "header"; label: string; key: string }
  /** With its place in its group. */
  | { kind: "url"; url: HistoryRow; first: boolean; last: boolean; key: string };

const pageSize = 100;
const shownRecentUrls = 10;

/** The browsing history as a window with web pages has it: with the list in which it is searched and cleared. */
export class BrowserHistoryStore extends VisitedPages {
  @observable accessor searchQuery = "";
  readonly selection: SelectionModel;
  @observable private accessor pageLimit = pageSize;
  @observableRef private accessor listed: readonly HistoryRow[] = [];
  /** What the listed rows answer. */
  @observableRef private accessor answered: Query | null = null;
  private stopList: Disposer | null = null;
  private readonly total: SpaceRows;
  private readonly suggestions: LatePart<HistorySuggestions>;
  private readonly recorded: RecordedHistory;

  constructor(runtime: AppRuntime) {
    super(runtime);
    this.total = new SpaceRows(runtime, (spaceId) => countHistoryUrls(spaceId));
    this.suggestions = new LatePart(async () => {
      const { HistorySuggestions } = await import("./history-suggestions.ts");
      return new HistorySuggestions(runtime);
    });
    this.recorded = new RecordedHistory(runtime, this.months, this.suggestions);
    this.selection = new SelectionModel(() => this.filteredUrls.map(({ id }) => id));
  }

  override close() {
    this.leaveHistoryPage();
    super.close();
    this.total.close();
    this.suggestions.close();
  }

  @computed get recentUrls(): readonly HistoryRow[] {
    return this.recentRows.slice(0, shownRecentUrls);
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

  recordVisit(visit: Visit): Promise<void> {
    return this.recorded.recordVisit(visit);
  }

  renamePage(visit: Visit): Promise<void> {
    return this.recorded.renamePage(visit);
  }

  deleteUrl(id: string): Promise<void> {
    return this.recorded.deleteUrls([id]);
  }

  clearHistory(from?: number, to?: number): Promise<void> {
    return this.recorded.clearHistory(from, to);
  }

  enterHistoryPage() {
    this.months.enter();
    this.stopList ??= this.runtime.db.watchQuery(
      () => this.wanted,
      (rows) => {
        this.listed = rows as HistoryRow[];
        this.answered = this.wanted;
      },
      runInAction,
    );
  }

  @action leaveHistoryPage() {
    this.stopList?.();
    this.stopList = null;
    this.listed = [];
    this.answered = null;
    this.pageLimit = pageSize;
    this.selection.clear();
    this.months.leave();
  }

  @action setSearchQuery(text: string) {
    this.searchQuery = text;
    this.pageLimit = pageSize;
  }

  /** The rows may still be those of another search or space, and what is selected here can be deleted. */
  @computed get filteredUrls(): readonly HistoryRow[] {
    const wanted = foldLetters(this.searchQuery.trim());
    const { currentSpaceId } = this.runtime.space;
    return this.listed.filter(
      ({ space_id, title, url }) =>
        space_id === currentSpaceId && foldLetters(`${url}\n${title ?? ""}`).includes(wanted),
    );
  }

  @computed get flatItems(): readonly HistoryItem[] {
    const timeOf = ({ last_visit_time }: HistoryRow) => last_visit_time;
    return groupByTime(this.filteredUrls, timeOf, Date.now()).flatMap(({ label, rows }) => [
      { kind: "header", label, key: `h-${label}` },
      ...rows.map((url, index): HistoryItem => {
        const [first, last] = [index === 0, index === rows.length - 1];
        return { kind: "url", url, first, last, key: url.id };
      }),
    ]);
  }

  get hasMore(): boolean {
    return this.isPageFull || this.months.hasOlder;
  }

  /** Until then nobody can say whether the list needs more. */
  get isLoadingMore(): boolean {
    return this.answered !== this.wanted || this.months.isLoadingOlder;
  }

  @action async loadMore(): Promise<void> {
    if (this.isLoadingMore) return;
    // Each answer holds the whole list, so a long one takes larger steps.
    if (this.isPageFull) this.pageLimit *= 2;
    else await this.months.loadOlder();
  }

  /** What is out of sight is not selected. */
  @computed get selectedUrlIds(): readonly string[] {
    const { selectedIds } = this.selection;
    return this.filteredUrls.flatMap(({ id }) => (selectedIds.has(id) ? id : []));
  }

  get selectedCount(): number {
    return this.selectedUrlIds.length;
  }

  get allVisibleSelected(): boolean {
    return this.selectedCount > 0 && this.selectedCount === this.filteredUrls.length;
  }

  get selectButtonLabel(): string {
    return this.allVisibleSelected ? t`Deselect all` : t`Select all`;
  }

  toggleSelectAll() {
    if (this.allVisibleSelected) this.selection.clear();
    else this.selection.selectMultiple(this.filteredUrls.map(({ id }) => id));
  }

  toggleSelection(urlId: string) {
    this.selection.toggle(urlId);
  }

  async handleDeleteSelected(): Promise<void> {
    const ids = this.selectedUrlIds;
    await this.recorded.deleteUrls(ids);
    this.selection.clear();
    this.runtime.toast.success(
      plural(ids.length, { one: "# item removed", other: "# items removed" }),
    );
  }

  /** Fails with a sentence for the user, whose question then stays open. */
  async handleClearHistory(range: HistoryRange): Promise<void> {
    const { from, to } = historyClearRange(range, Date.now());
    await this.clearHistory(from, to);
    this.runtime.toast.success(
      range === "all" ? t`All browsing history cleared` : t`History cleared`,
    );
  }

  async handleRowAction(
    action: HistoryAction,
    { id, url, title }: Pick<HistoryRow, "id" | "url" | "title">,
  ): Promise<void> {
    const { browser, toast } = this.runtime;
    if (action === "open-new-tab") {
      await browser.openUrl({ url, title: title || linkHostname(url) || url });
    } else if (action === "copy-url") {
      await this.runtime.copyToClipboard(url, t`Copied URL`);
    } else {
      await this.deleteUrl(id);
      toast.success(t`Removed from history`);
    }
  }

  @computed({ equals: compareStructural }) private get wanted(): Query {
    const { currentSpaceId } = this.runtime.space;
    return selectHistoryUrlsPage(currentSpaceId, this.searchQuery, this.pageLimit);
  }

  private get isPageFull(): boolean {
    return this.listed.length >= this.pageLimit;
  }
}
