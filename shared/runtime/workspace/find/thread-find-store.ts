/*
 * Joins a thread, its tab's find bar and a paged search client. After `install`, queries from the
 * bar come in by `schedule`, which holds back fast typing, and the client's numbers go back to the
 * bar as `progress`. Loaded messages are searched first, then the service page by page, without
 * the texts that already gave hits. Message rows take their marks from `highlightsFor`. `dispose`
 * cuts the links, clears the search and takes the driver from the bar.
 */
import { t } from "@lingui/core/macro";
import { action, autorun, computed, observable, reaction } from "mobx";
import type { SearchPage, ThreadSearchRow } from "../../../types/find.ts";
import type { FindContext } from "../../conversation/thread/display/messages/segment-views.ts";
import type { ThreadMessage } from "../../conversation/thread/records/messages.ts";
import type { Thread } from "../../conversation/thread/thread.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { FindBarStore } from "./find-bar-store.ts";
import { PagedSearchClient, type SearchRequest } from "./paged-search-client.ts";
import { compareThreadSearchHits, type ThreadSearchHit } from "./thread-search-hit.ts";

const FIND_SEARCH_THROTTLE_MS = 120;
const REMOTE_FIND_PAGE_SIZE = 50;
const INCLUDE_EXPANDED_ACTION_ID = "thread-find-include-expanded";

type Scope = { threadId: string };

const loadIndex = () => import("./thread-search-index.ts");

/** Searches a thread for its tab's bar: the loaded messages here, all others at the service. */
export class ThreadFindStore {
  @observable accessor includeExpanded = false;

  private readonly client: PagedSearchClient<ThreadSearchHit, Scope> = new PagedSearchClient({
    local: { search: (request) => this.searchLoaded(request) },
    remote: { searchPage: (request) => this.searchService(request) },
    keyOf: ({ key }) => key,
    compare: compareThreadSearchHits,
  });
  private readonly disposers = new Disposers();
  private throttle: ReturnType<typeof setTimeout> | undefined;
  @observable private accessor pendingQuery: string | null = null;

  constructor(
    private readonly thread: Thread,
    private readonly bar: FindBarStore,
  ) {}

  install() {
    const { bar, client, thread } = this;
    // Each step reports by itself: with a single hit the active key stays the same, no reaction
    // runs, and the bar would remain unresolved.
    const tell = () => bar.applyProgress(...this.progress);
    bar.setDriver({
      setQuery: (query) => this.schedule(query),
      next: () => void client.goOn().then(tell),
      prev: () => {
        client.prev();
        tell();
      },
      stop: () => this.clear(),
    });
    // Progress is passed on only while the bar has a query, and the messages are watched only
    // while there are hits, so a growing thread causes no work here without a search.
    this.disposers.add(
      autorun(() => {
        bar.setExtraActions([
          {
            id: INCLUDE_EXPANDED_ACTION_ID,
            kind: "toggle",
            icon: "cards-three",
            label: t`Search tool & thinking content`,
            active: this.includeExpanded,
            trigger: () => this.setIncludeExpanded(!this.includeExpanded),
          },
        ]);
      }),
      reaction(
        () => (bar.query ? this.progress : null),
        (progress) => progress && bar.applyProgress(...progress),
      ),
      reaction(
        () => (client.total > 0 ? thread.view.messages : null),
        (now, before) => now && before && this.dropCutOff(now, before),
      ),
    );
  }

  dispose() {
    // The reactions go first, so that `clear` reaches the bar by its own call alone.
    this.disposers.dispose();
    this.clear();
    this.bar.setExtraActions([]);
    this.bar.setDriver(null);
  }

  @computed get activeResult(): ThreadSearchHit | null {
    return this.client.activeResult;
  }

  get activeMessageId(): string | null {
    return this.activeResult?.messageId ?? null;
  }

  get activeResultKey(): string | null {
    return this.activeResult?.key ?? null;
  }

  get activeResultOrdinal(): number {
    // With no active hit the index is -1, which makes this 0, the bar's number for none.
    return this.client.activeIndex + 1;
  }

  /** Only the message of the active hit has marks, and the rows of no other are woken. */
  highlightsFor(messageId: string): FindContext | undefined {
    return narrowed(() => (messageId === this.activeMessageId ? this.highlights : undefined));
  }

  @action setIncludeExpanded(includeExpanded: boolean) {
    if (includeExpanded === this.includeExpanded) return;
    this.includeExpanded = includeExpanded;
    // The setting decides which texts are searched at all, so the hits at hand can't just be
    // filtered.
    if (this.bar.query) this.search(this.bar.query);
  }

  @action clear() {
    clearTimeout(this.throttle);
    this.throttle = undefined;
    this.pendingQuery = null;
    this.client.clear();
    // Tells the bar that the search is over. When this runs as the driver's `stop`, the bar
    // empties its query right after, so no "No results" appears.
    this.bar.applyResult(0, 0, true);
  }

  @computed private get highlights(): FindContext {
    const findMatches = this.client.results
      .filter(({ messageId }) => messageId === this.activeMessageId)
      .map((hit) => ({ ...hit, range: { ...hit.range, active: hit === this.activeResult } }));
    return { findMatches, findRanges: findMatches.map(({ range }) => range) };
  }

  private get progress(): [active: number, total: number, searching: boolean, further: boolean] {
    const { hasFurtherPages, total, searching } = this.client;
    // A query that waits for the throttle counts as searching; otherwise the numbers of the one
    // before would pass as its final result.
    const isSearching = searching || this.pendingQuery !== null;
    return [this.activeResultOrdinal, total, isSearching, hasFurtherPages];
  }

  @action private schedule(query: string) {
    // With "a" typed at 0 ms, "ab" at 40 and "abc" at 80, "a" is searched at once, "ab" is
    // overwritten, and "abc" is searched when the timer ends at 120.
    if (this.throttle === undefined) this.search(query);
    else this.pendingQuery = query;
  }

  @action private search(query: string) {
    // A change of the setting comes here without `schedule`, perhaps while a timer runs; a second
    // timer beside it would break the spacing.
    clearTimeout(this.throttle);
    this.pendingQuery = null;
    this.throttle = setTimeout(() => {
      this.throttle = undefined;
      if (this.pendingQuery !== null) this.search(this.pendingQuery);
    }, FIND_SEARCH_THROTTLE_MS);
    // The active key is read before the client clears it. Keys hold the place where a hit starts,
    // so going from "fo" to "foo" keeps the same hit active if the loaded messages still have it.
    void this.client.search(query, { threadId: this.thread.threadId }, this.activeResultKey);
  }

  private async searchLoaded({ query, scope, signal }: SearchRequest<Scope>) {
    const { searchThreadIndex } = await loadIndex();
    // Read after the import, so that the setting and the messages are those of the moment when the
    // search begins.
    const { includeExpanded } = this;
    const messages = this.thread.view.visibleMessages;
    return searchThreadIndex({ ...scope, messages, query, includeExpanded, signal });
  }

  private async searchService(request: SearchRequest<Scope> & { cursor: string | null }) {
    const { query, scope, signal } = request;
    const asked = {
      query,
      cursor: request.cursor ?? undefined,
      limit: REMOTE_FIND_PAGE_SIZE,
      includeExpanded: Number(this.includeExpanded),
    };
    const { rpc } = this.thread.runtime.api;
    const page = await readJsonResponse<SearchPage<ThreadSearchRow>>(
      rpc.get("/threads/:threadId/search", { param: scope, query: asked }, { signal }),
    );
    const { threadSearchHits } = await loadIndex();
    // The service's text of a growing reply is behind.
    const found = new Set(this.client.results.map(textKey));
    const hits = threadSearchHits(page.results, query, "remote");
    // Compared without the offset: the service's text may differ from the loaded one, and then
    // full keys would not match and a place would be listed twice.
    const isNew = (hit: ThreadSearchHit) => !found.has(textKey(hit)) && !this.isLoadedLabel(hit);
    // A page may come out empty here; its cursor and `exhausted` still pass through, so `goOn` can
    // move on to the next.
    return { ...page, results: hits.filter(isNew) };
  }

  /** The service knows a call by the name of its tool, which the row need not show. */
  private isLoadedLabel({ messageId, segmentId, tier }: ThreadSearchHit): boolean {
    if (tier !== "always") return false;
    const message = this.thread.view.visibleMessages.findLast(({ id }) => id === messageId);
    const segment = message?.segments.find((loaded) => loaded.segmentId === segmentId);
    // If the message or the segment is not loaded this is false, and the service's hit stays.
    return segment?.type === "tool_call";
  }

  /** An edit or a retry cuts the thread's end off; a page that is only let go lies before the end. */
  private dropCutOff(now: readonly ThreadMessage[], before: readonly ThreadMessage[]) {
    const last = before.at(-1);
    // While the last message is still there, the end was not cut off, and whatever else is missing
    // was only let go.
    if (!last || now.findLast(({ id }) => id === last.id)) return;
    const ids = new Set(now.map(({ id }) => id));
    // If turns 1 to 5 were loaded and 3 is the last one kept, hits of missing messages go from
    // turn 3 on, since a turn can lose only some of its messages, while those of turns 1 and 2
    // stay. If no message was kept the bound is 0.
    const lastKeptTurn = before.findLast(({ id }) => ids.has(id))?.turn_order ?? 0;
    this.client.drop((hit) => !ids.has(hit.messageId) && (hit.turnOrder ?? 0) >= lastKeptTurn);
  }
}

/**
 * The key of a hit without its offset, so all hits in one text share it.
 */
function textKey({ messageId, segmentOrder, tier }: ThreadSearchHit): string {
  return `${messageId}:${segmentOrder}:${tier}`;
}
