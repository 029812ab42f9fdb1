/*
 * Keeps a stored list of opened tabs and merges it with visited sites and threads into one short
 * list, newest first. Changes to the recorded tabs go through keep, which removes duplicates and
 * limits the length, and then through store, which writes the whole list as JSON. The merged list
 * is computed from observable state, so it follows the history, the threads, the user and the
 * space. Until the load that init starts has run, changes stay in memory, and the load then joins
 * them with what it reads.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observableRef } from "mobx";
import { listOf } from "../../../json.ts";
import { formatAgeToWeeks } from "../../../locale/relative-age.ts";
import { isTurnOpen } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ThreadListItem } from "../../conversation/thread/list/thread-list-item.ts";
import { shownThreadTitle } from "../../conversation/thread/thread-title.ts";
import { fetchCommandCode } from "../../ground/page/fetch-code.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import {
  isRecordedItem,
  newestDistinct,
  type RecentItem,
  type RecordedItem,
} from "./recent-item.ts";
import { normalizeRecentUrl, recentFromHistoryRow } from "./recent-sites.ts";
import { inPageLanguage, recentFromTab } from "./recent-tabs.ts";

/**
 * This limit covers the entries of all users and spaces together, while maxShown applies to the
 * sites, the threads and the merged list.
 */
const maxRecorded = 50;
const maxShown = 10;

/** The places to go back to: tabs that were opened, sites that were visited, and threads. */
export class RecentsStore extends EmptyModule {
  /** Newest first. Each window has its own copy, and the one that records last decides what is stored. */
  @observableRef private accessor recorded: readonly RecordedItem[] = [];
  /** A write before this would replace the stored list unread. */
  private isLoaded = false;

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  override init() {
    // A storage that offers nothing to wait for is read at once, so the list is there when init
    // returns.
    const waiting = this.runtime.baseStorage.whenReady?.();
    if (waiting) void waiting.then(() => this.load());
    else this.load();
  }

  get storageKey(): string {
    return `${this.runtime.env}:recents:tabs:v1`;
  }

  /**
   * Only the history and the thread list are asked. The recorded tabs play no part in this answer.
   */
  get isReady(): boolean {
    return this.runtime.browserHistory.isReady && !this.runtime.thread.list.isLoading;
  }

  /**
   * Entries of all users and spaces stay in memory and are filtered here, so a change of user or
   * space needs no new read. Their words are translated here as well, since they may have been
   * recorded in another language.
   */
  @computed get spaceTabItems(): RecentItem[] {
    const { session, space } = this.runtime;
    return this.recorded
      .filter(
        ({ userId, spaceId }) => userId === session.user?.id && spaceId === space.currentSpaceId,
      )
      .map(inPageLanguage);
  }

  @computed get sites(): RecentItem[] {
    const rows = this.runtime.browserHistory.recentRows.filter(({ hidden }) => !hidden);
    const sites = rows.map(recentFromHistoryRow);
    return newestDistinct(sites, ({ id }) => normalizeRecentUrl(id), maxShown);
  }

  /** No more than can be shown. */
  @computed get threads(): RecentItem[] {
    // Sorting makes a new array and leaves that of the thread store as it is. The cut comes before
    // the mapping, so titles and ages are worked out for ten threads at most.
    const { thread, unread } = this.runtime;
    return thread.list.threads
      .toSorted((a, b) => activeAt(b) - activeAt(a))
      .slice(0, maxShown)
      .map((item) => ({
        kind: "thread",
        id: item.id,
        title: shownThreadTitle(item.title).trim() || t`Untitled thread`,
        subtitle: formatAgeToWeeks(activeAt(item), Date.now()),
        faviconUrl: null,
        timestamp: activeAt(item),
        isStreaming: isTurnOpen(item.status),
        isUnread: unread.isUnread(item.id, item.lastMessageAt),
      }));
  }

  /**
   * The kind is part of the key, so a site and a thread with equal ids would both stay. A thread
   * that was opened as a tab and is also in the thread list has the same key twice and appears
   * once.
   */
  @computed get items(): RecentItem[] {
    const all = [...this.spaceTabItems, ...this.sites, ...this.threads];
    return newestDistinct(all, ({ kind, id }) => `${kind}:${id}`, maxShown);
  }

  @action recordTab(tab: OpenTab) {
    const { session, space } = this.runtime;
    const item = recentFromTab(tab, Date.now());
    const userId = session.user?.id;
    // A tab whose config has a spaceId is recorded for that space, even while another one is open.
    const spaceId = "spaceId" in tab.config ? tab.config.spaceId : space.currentSpaceId;
    // Nothing is kept for a tab that yields no item, or while the user or the space is unknown, as
    // an entry without them could never be listed.
    if (!item || !userId || !spaceId) return;
    this.keep([{ ...item, userId, spaceId }, ...this.recorded]);
    this.store();
  }

  /** What they lead to may lie elsewhere now. */
  @action renew(renewed: (item: RecordedItem) => RecordedItem) {
    this.keep(this.recorded.map(renewed));
    this.store();
  }

  @action forgetThread(threadId: string) {
    const isGone = ({ kind, id }: RecordedItem) => kind === "thread" && id === threadId;
    // Without a match there is nothing to change, and this return saves a write.
    if (!this.recorded.some(isGone)) return;
    this.keep(this.recorded.filter((item) => !isGone(item)));
    this.store();
  }

  /** The user has logged out. */
  @action forget(userId: string) {
    // This removes the entries of that user in every space and leaves those of other users.
    this.keep(this.recorded.filter((item) => item.userId !== userId));
    this.store();
  }

  async open(item: RecentItem): Promise<void> {
    // The code that opens an item is fetched when it is first needed. If none arrives, nothing
    // happens.
    const code = await fetchCommandCode(this.runtime, () => import("./open-recent.ts"));
    await code?.openRecent(this.runtime, item);
  }

  @action private load() {
    // What was recorded while waiting is joined with the stored list instead of being replaced by
    // it. The result is not written here, but with the next change.
    const stored = listOf(readJson(this.runtime.baseStorage, this.storageKey));
    this.keep([...this.recorded, ...stored.filter(isRecordedItem)]);
    this.isLoaded = true;
  }

  private store() {
    if (this.isLoaded) this.runtime.baseStorage.set(this.storageKey, JSON.stringify(this.recorded));
  }

  private keep(items: RecordedItem[]) {
    // With the user and the space in the key, the same vault opened in two spaces makes two
    // entries, and neither pushes out the other.
    const keyOf = ({ userId, spaceId, kind, id }: RecordedItem) =>
      `${userId}:${spaceId}:${kind}:${id}`;
    this.recorded = newestDistinct(items, keyOf, maxRecorded);
  }
}

function activeAt({ lastMessageAt, updatedAt, createdAt }: ThreadListItem): number {
  // Only a missing last message leads on to the other times. An updatedAt of zero is passed over
  // as well, in favour of createdAt.
  return lastMessageAt ?? (updatedAt || createdAt);
}
