/*
 * Runs one query against a local source and an optional remote one, and merges the answers into a
 * sorted list in which each key stands once. `search` clears the old state, waits for the local
 * answer and then loads the first remote page; `goOn` loads further pages when a step would run
 * off the end. `ask` drops an answer whose signal was aborted, so a late one can't mix into a
 * newer search. The active result is kept by key, since merged pages may shift its position.
 */
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { SearchPage } from "../../../types/find.ts";

export type SearchStatus = "idle" | "searching" | "ready" | "exhausted" | "error";

interface Side {
  status: SearchStatus;
  error: string | null;
}

export interface SearchRequest<Scope> {
  query: string;
  scope: Scope;
  signal: AbortSignal;
}

export interface PagedSearchOptions<Result, Scope> {
  local: { search(request: SearchRequest<Scope>): Promise<Result[]> };
  remote?: {
    searchPage(
      request: SearchRequest<Scope> & { cursor: string | null },
    ): Promise<SearchPage<Result>>;
  };
  /**
   * Results with equal keys count as one, whichever side they come from.
   */
  keyOf(result: Result): string;
  compare(a: Result, b: Result): number;
}

const side = (status: SearchStatus): Side => ({ status, error: null });

/** Searches the device, then the service, and keeps one ordered list with one active result. */
export class PagedSearchClient<Result, Scope> {
  @observableRef accessor results: readonly Result[] = [];
  @observable accessor activeKey: string | null = null;
  @observableRef accessor local = side("idle");
  @observableRef accessor remote = side("idle");
  @observable accessor remoteExhausted = true;

  private remoteCursor: string | null = null;
  private request: SearchRequest<Scope> | null = null;
  private abortController: AbortController | null = null;
  /**
   * A key to make active if the new search finds it, used in `merge` only while no active key is
   * among the results.
   */
  private preferredKey: string | null = null;
  /** Steps that wait for a page, one after the other. */
  private steps = Promise.resolve();

  constructor(private readonly options: PagedSearchOptions<Result, Scope>) {}

  get total(): number {
    return this.results.length;
  }

  get searching(): boolean {
    return this.local.status === "searching" || this.remote.status === "searching";
  }

  get exhausted(): boolean {
    return this.local.status !== "searching" && this.remoteExhausted;
  }

  /** There are pages behind those that have come. */
  get hasFurtherPages(): boolean {
    // Until the first page has come the cursor is null, so this is false although the remote side
    // is not exhausted.
    return !this.remoteExhausted && this.remoteCursor !== null;
  }

  @computed get activeIndex(): number {
    return this.results.findIndex((result) => this.options.keyOf(result) === this.activeKey);
  }

  get activeResult(): Result | null {
    // With no active result the index is -1, where an array holds nothing.
    return this.results[this.activeIndex] ?? null;
  }

  @action async search(text: string, scope: Scope, preferredKey: string | null = null) {
    this.clear();
    const query = text.trim();
    if (!query) return;
    this.abortController = new AbortController();
    const request = { query, scope, signal: this.abortController.signal };
    this.request = request;
    this.preferredKey = preferredKey;
    this.remoteExhausted = !this.options.remote;
    // Marked before its turn: once the local side is ready, `searching` would otherwise be false
    // for a moment, and an empty list would pass for the final one.
    if (this.options.remote) this.remote = side("searching");
    await this.ask("local", request, this.options.local.search(request), (results) => {
      this.merge(results);
      return "ready";
    });
    // A failed local search ends up in `local.error` and is not thrown, so the remote side is
    // asked all the same.
    if (!request.signal.aborted) await this.loadNextRemotePage();
  }

  @action async loadNextRemotePage() {
    const { request, remoteCursor: cursor } = this;
    const { remote } = this.options;
    if (!remote || !request || this.remoteExhausted) return;
    // If this fails the cursor stays where it was, and another call asks for the same page.
    await this.ask("remote", request, remote.searchPage({ ...request, cursor }), (page) => {
      this.remoteCursor = page.nextCursor;
      this.remoteExhausted = page.exhausted;
      this.merge(page.results);
      return page.exhausted ? "exhausted" : "ready";
    });
  }

  /** The same as `next`, but behind the last result it first asks for another page. */
  async goOn(): Promise<void> {
    const { request } = this;
    // Steps queue up, so two quick ones don't ask for the same page. One that belongs to an
    // earlier request neither loads nor moves.
    this.steps = this.steps.then(async () => {
      // A loop, because a page may add nothing behind the active result; it ends when something
      // does, or when the remote status is no longer "ready".
      while (request === this.request && this.isAtEndOfPage) await this.loadNextRemotePage();
      if (request === this.request) this.next();
    });
    await this.steps;
  }

  next(): Result | null {
    return this.step(1);
  }

  prev(): Result | null {
    return this.step(-1);
  }

  @action setActiveKey(key: string | null) {
    this.activeKey = key;
  }

  /** Takes out results whose source is gone. */
  @action drop(isGone: (result: Result) => boolean) {
    // Keeps the same array if nothing goes, so that observers are not woken.
    if (!this.results.some(isGone)) return;
    this.results = this.results.filter((result) => !isGone(result));
    if (this.activeIndex < 0) this.activeKey = null;
  }

  @action clear() {
    // Answers still under way are dropped by `ask` from here on, and with the request set to null,
    // waiting steps of `goOn` end too.
    this.abortController?.abort();
    this.abortController = this.request = this.remoteCursor = this.activeKey = null;
    this.results = [];
    this.local = this.remote = side("idle");
    this.remoteExhausted = true;
  }

  /**
   * Also true for an empty list, where the index is -1 and so is `total - 1`.
   */
  private get isAtEndOfPage(): boolean {
    return this.activeIndex === this.total - 1 && this.remote.status === "ready";
  }

  private async ask<Answer>(
    name: "local" | "remote",
    { signal }: SearchRequest<Scope>,
    asked: Promise<Answer>,
    take: (answer: Answer) => SearchStatus,
  ) {
    const settle = (outcome: () => Side) =>
      runInAction(() => {
        // Checked when the answer is in. `outcome` does the merging, so an aborted request changes
        // neither the list nor the status.
        if (!signal.aborted) this[name] = outcome();
      });
    this[name] = side("searching");
    try {
      const answer = await asked;
      settle(() => side(take(answer)));
    } catch (cause) {
      const error = cause instanceof Error ? cause.message : String(cause);
      settle(() => ({ status: "error", error }));
    }
  }

  private merge(added: Result[]) {
    const { keyOf, compare } = this.options;
    // The last of equal keys wins: an added result replaces the one that was there.
    const byKey = new Map([...this.results, ...added].map((result) => [keyOf(result), result]));
    this.results = [...byKey.values()].sort(compare);
    const [first] = this.results;
    const kept = [this.activeKey, this.preferredKey].find((key) => key !== null && byKey.has(key));
    this.activeKey = kept ?? (first === undefined ? null : keyOf(first));
  }

  private step(by: number): Result | null {
    const { activeIndex, total } = this;
    // Of 4 results, a step on from index 3 gives 8 % 4 = 0, and a step back from 0 gives 3 % 4 =
    // 3. With none, `% 0` is NaN and the result is undefined.
    const result = this.results[(Math.max(activeIndex, 0) + by + total) % total];
    if (result === undefined) return null;
    this.setActiveKey(this.options.keyOf(result));
    return result;
  }
}
