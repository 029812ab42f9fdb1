/*
 * Keeps the state of a search inside files, from the typed text to the grouped lines. Typing and
 * direct searches both go through begin, which stops the waiting timer and aborts the request
 * before, so one search at most is current. The reply is joined with container names from the
 * local database and grouped by file, and finish then replaces the whole result. A search holds on
 * to the signal it began with, which keeps its late answer or error out of the state once another
 * has begun.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import { lastPathSegment } from "../../../last-path-segment.ts";
import { selectDriveItemNames } from "../../../sync/queries/drive.ts";
import { toError } from "../../../to-error.ts";
import type { ContentSearchReply } from "../../../types/content-search.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { shownItemName } from "../../files/drive/drive-items.ts";
import { readRows } from "../../ground/db/read-rows.ts";

export interface ContentSearchFile {
  /** "<container id>/<path>" */
  key: string;
  containerId: string;
  /**
   * Undefined when the local database has no row for the container.
   */
  containerName?: string;
  path: string;
  fileName: string;
  matches: { line: number; content: string }[];
}

interface Outcome {
  files: ContentSearchFile[];
  /** Containers of which lines may be missing. */
  unsearched: { name: string; isOffline: boolean }[];
}

/**
 * Resets and failures share this object, and its arrays become the state of the store, so they
 * must not be changed in place.
 */
const nothing: Outcome = { files: [], unsearched: [] };

/** Has the service search inside the files of the open space, once typing pauses. */
export class SearchStore {
  static readonly debounceMs = 300;
  /**
   * Counted after trimming, so blanks around a single letter don't make it long enough.
   */
  static readonly minQueryLength = 2;
  static readonly maxResults = 500;

  @observable accessor query = "";
  /** What the results were found for. */
  @observable accessor searchedQuery = "";
  @observableRef accessor results: readonly ContentSearchFile[] = [];
  /** Also during the pause, in which nobody can say yet that there is nothing. */
  @observable accessor searching = false;
  @observable accessor error: string | null = null;
  @observableRef accessor unsearched: Outcome["unsearched"] = [];
  /** The keys of the files whose lines are folded away. */
  readonly collapsed = observable.set<string>();

  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Ends the search that is under way, also where the files lie. */
  private current = new AbortController();

  constructor(private readonly runtime: AppRuntime) {}

  close() {
    // Setting an empty text stops the timer and aborts the request, so nothing arrives after
    // closing.
    this.clear();
  }

  @action setQueryDebounced(text: string) {
    this.query = text;
    // The earlier search ends with the key press and not after the pause. A text that is too short
    // sets no timer and empties the results at once.
    if (this.begin(text)) this.timer = setTimeout(() => this.search(text), SearchStore.debounceMs);
  }

  async search(text = this.query): Promise<void> {
    // This also clears a timer that is still waiting, so a direct call skips the pause and the
    // text is not searched twice.
    const spaceId = this.begin(text);
    if (!spaceId) return;
    // Taken before the first wait, because a later search puts another controller in this.current.
    const { signal } = this.current;
    const query = text.trim();
    try {
      const outcome = await this.fetchOutcome(spaceId, query, signal);
      // The search may be overtaken after its response has arrived, for example while the names
      // are being read, so the signal is checked again here.
      if (!signal.aborted) this.finish(outcome, query);
    } catch (error) {
      const message = toError(error).message || t`Search failed`;
      // An aborted request ends up here as an error too, and the same check drops it. After a real
      // failure the searched query is empty, as there are no results that belong to it.
      if (!signal.aborted) this.finish(nothing, "", message);
    }
  }

  @action toggleCollapsed(key: string) {
    // Deleting tells whether the key was there, so a single call both tests and unfolds. If it was
    // not, the file is folded.
    if (!this.collapsed.delete(key)) this.collapsed.add(key);
  }

  clear() {
    this.setQueryDebounced("");
  }

  /** Drops the search before. Answers the space to search in, unless there is nothing to ask. */
  @action private begin(text: string): string | null {
    clearTimeout(this.timer);
    // The old controller must be aborted before it is replaced, or its request would run on with
    // nothing left to stop it.
    this.current.abort();
    this.current = new AbortController();
    const isLongEnough = text.trim().length >= SearchStore.minQueryLength;
    const spaceId = isLongEnough ? this.runtime.space.currentSpaceId : null;
    // finish sets searching to false, so it has to come before the next line. When there is
    // something to ask, it is not called and the earlier results stay visible until the new ones
    // arrive.
    if (!spaceId) this.finish(nothing, "");
    this.searching = Boolean(spaceId);
    this.error = null;
    return spaceId;
  }

  private async fetchOutcome(
    spaceId: string,
    query: string,
    signal: AbortSignal,
  ): Promise<Outcome> {
    const { api, db } = this.runtime;
    const request = {
      param: { spaceId },
      query: { query, mode: "content", maxResults: String(SearchStore.maxResults) },
    };
    const response = await api.rpc.get("/spaces/:spaceId/fs/search", request, { signal });
    // The caller catches this and shows the text as the error, for instance "HTTP 500".
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const { contentMatches = [], unsearched = [] }: ContentSearchReply = await response.json();
    // Containers that were not fully searched need a name too, even when no line was found in
    // them. The set asks for each name once.
    const containerIds = new Set(
      [...contentMatches, ...unsearched].map(({ containerId }) => containerId),
    );
    const rows = await readRows(db, selectDriveItemNames([...containerIds]));
    const names = new Map(
      rows.map(({ id, type, name }) => [id, shownItemName(type, String(name ?? ""))]),
    );

    const files = new Map<string, ContentSearchFile>();
    for (const { containerId, path, line, snippet } of contentMatches) {
      const key = `${containerId}/${path}`;
      // A file is entered at its first line, and later lines join it even if other files came
      // between. So the files keep the order in which the reply first names them.
      const file = files.get(key) ?? {
        key,
        containerId,
        containerName: names.get(containerId),
        path,
        fileName: lastPathSegment(path),
        matches: [],
      };
      file.matches.push({ line, content: snippet });
      files.set(key, file);
    }
    return {
      files: [...files.values()],
      unsearched: unsearched.map(({ containerId, isOffline }) => {
        // A container without a known name stays in the list with an empty one, so the gap in the
        // search is still reported.
        return { name: names.get(containerId) ?? "", isOffline };
      }),
    };
  }

  @action private finish(
    { files, unsearched }: Outcome,
    query: string,
    error: string | null = null,
  ) {
    // The folded keys belong to the results before, so new results start with all their lines
    // unfolded.
    this.collapsed.clear();
    this.results = files;
    this.searchedQuery = query;
    this.searching = false;
    this.error = error;
    this.unsearched = unsearched;
  }
}

export function searchOf(runtime: AppRuntime): SearchStore {
  // The store is made at the first call and kept on the runtime, so later callers share the same
  // query and results.
  runtime.search.store ??= new SearchStore(runtime);
  return runtime.search.store;
}
