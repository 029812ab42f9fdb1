import { msg } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { formatRecentDayTime } from "../../../../locale/date-texts.ts";
import { translate } from "../../../../locale/i18n.ts";
import type { BoundaryStatus } from "../history/paginators.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";
import type { LivePlace } from "../view/visible-messages.ts";
import type { ThreadDisplaySnapshot } from "./display-snapshot.ts";

/** States that the developer panel puts in the place of the history's. */
export const ROOT_PAGINATION_DEMO_LABELS = {
  off: msg`Root: live`,
  "idle-has-more": msg`Root: has more`,
  "idle-at-top": msg`Root: at top`,
  loading: msg`Root: loading`,
  error: msg`Root: error`,
};

export const ACTIVITY_PAGINATION_DEMO_LABELS = {
  off: msg`Nested: live`,
  collapsed: msg`Nested: collapsed`,
  loading: msg`Nested: loading`,
  "idle-has-more": msg`Nested: has more`,
  "idle-done": msg`Nested: done`,
  error: msg`Nested: error`,
};

export type RootPaginationDemo = keyof typeof ROOT_PAGINATION_DEMO_LABELS;
export type ActivityPaginationDemo = keyof typeof ACTIVITY_PAGINATION_DEMO_LABELS;

const NO_MESSAGES: readonly ThreadMessage[] = [];

export function segmentCountOf(message: ThreadMessage | undefined): number {
  return message?.segment_count ?? message?.segments.length ?? 0;
}

/** The half of a display that says which messages there are, and whether more can be loaded. */
export abstract class PagedDisplay {
  /** What a display without a thread shows. */
  @observableRef accessor paint: ThreadDisplaySnapshot | null = null;
  @observable accessor paginationDemoRoot: RootPaginationDemo = "off";
  @observable accessor paginationDemoActivity: ActivityPaginationDemo = "off";

  constructor(readonly thread: Thread | null) {}

  abstract expandActivity(messageId: string): void;
  abstract collapseActivity(messageId: string): void;

  /** Changes in every frame of a reply; `settledMessages` does not. */
  get visibleMessages(): readonly ThreadMessage[] {
    return this.thread?.view.visibleMessages ?? this.settledMessages;
  }

  get settledMessages(): readonly ThreadMessage[] {
    return this.thread?.view.messages ?? this.paint?.messages ?? NO_MESSAGES;
  }

  get liveMessage(): ThreadMessage | null {
    return this.thread?.view.liveMessage ?? null;
  }

  get livePlace(): LivePlace | null {
    return this.thread?.view.livePlace ?? null;
  }

  @computed get hasMoreAbove(): boolean {
    if (this.paginationDemoRoot !== "off") return this.paginationDemoRoot !== "idle-at-top";
    return (this.thread?.history ?? this.paint?.tree)?.hasMoreAbove ?? false;
  }

  @computed get loadingOlder(): boolean {
    return this.rootHistory?.loadingOlder ?? this.paginationDemoRoot === "loading";
  }

  @computed get olderLoadFailed(): boolean {
    if (!this.rootHistory) return this.paginationDemoRoot === "error";
    return this.hasMoreAbove && this.rootHistory.oldestPageStatus === "error";
  }

  get rootBoundaryStatus(): BoundaryStatus | null {
    return this.thread?.history.rootBoundaryStatus ?? null;
  }

  /** When the conversation began, once its first message is shown. */
  @computed get conversationBoundaryLabel(): string | null {
    if (this.hasMoreAbove || this.loadingOlder) return null;
    const time = this.settledMessages[0]?.created_at;
    return time ? formatRecentDayTime(time) : null;
  }

  async loadOlder(): Promise<void> {
    await this.rootHistory?.loadOlder();
  }

  async fillViewportIfNeeded(): Promise<void> {
    await this.rootHistory?.fillViewportIfNeeded();
  }

  async retryOlderLoad(): Promise<void> {
    if (this.paginationDemoRoot !== "off") this.setPaginationDemoRoot("loading");
    await this.rootHistory?.retryOldestPage();
  }

  hasMoreActivity(messageId: string): boolean {
    const demo = this.paginationDemoActivity;
    if (demo === "off") return this.thread?.history.hasMoreActivity(messageId) ?? false;
    const isDone = demo === "idle-done" || demo === "collapsed";
    return !isDone && messageId === this.paginationDemoActivityMessageId;
  }

  activityBoundaryStatus(messageId: string): BoundaryStatus | null {
    const demo = this.paginationDemoActivity;
    if (demo === "off") return this.thread?.history.activityBoundaryStatus(messageId) ?? null;
    if (messageId !== this.paginationDemoActivityMessageId) return "idle";
    return demo === "loading" || demo === "error" ? demo : "idle";
  }

  /** The reply whose older steps are on their way, or have failed to come. */
  @computed get nestedActivityStripMessageId(): string | null {
    if (this.paginationDemoActivity !== "off") return this.paginationDemoActivityMessageId;
    const expandedIds = [...(this.thread?.history.activity.expandedIds ?? [])];
    const busyIds = expandedIds.filter((id) => this.activityBoundaryStatus(id) !== "idle");
    if (busyIds.length === 0) return null;
    return this.settledMessages.find(({ id }) => busyIds.includes(id))?.id ?? null;
  }

  get activityLoading(): boolean {
    return this.stripStatus === "loading";
  }

  get activityLoadFailed(): boolean {
    return this.stripStatus === "error";
  }

  async loadOlderActivity(messageId: string): Promise<void> {
    if (this.paginationDemoActivity !== "off") return;
    await this.thread?.history.loadOlderActivity(messageId);
  }

  @action retryActivityLoad() {
    const messageId = this.nestedActivityStripMessageId;
    if (this.paginationDemoActivity === "error") this.paginationDemoActivity = "loading";
    else if (messageId) void this.thread?.history.retryActivityPage(messageId);
  }

  get paginationDemoActive(): boolean {
    return this.paginationDemoRoot !== "off" || this.paginationDemoActivity !== "off";
  }

  get paginationDemoRootLabel(): string | null {
    const demo = this.paginationDemoRoot;
    return demo === "off" ? null : translate(ROOT_PAGINATION_DEMO_LABELS[demo]);
  }

  /** The newest reply that has done some work. */
  @computed get paginationDemoActivityMessageId(): string | null {
    const replies = this.visibleMessages.filter(({ role }) => role === "assistant");
    const worked = replies.findLast(
      (reply) =>
        segmentCountOf(reply) > 1 ||
        reply.segments.some(({ type }) => type === "thinking" || type === "tool_call"),
    );
    return (worked ?? replies[0])?.id ?? null;
  }

  @action setPaginationDemoRoot(demo: RootPaginationDemo) {
    this.paginationDemoRoot = demo;
  }

  @action setPaginationDemoActivity(demo: ActivityPaginationDemo) {
    this.paginationDemoActivity = demo;
    const messageId = demo === "off" ? null : this.paginationDemoActivityMessageId;
    if (!messageId) return;
    if (demo === "collapsed") this.collapseActivity(messageId);
    else this.expandActivity(messageId);
  }

  @action clearPaginationDemo() {
    this.paginationDemoRoot = this.paginationDemoActivity = "off";
  }

  private get rootHistory() {
    return this.paginationDemoRoot === "off" ? this.thread?.history : undefined;
  }

  @computed private get stripStatus(): BoundaryStatus | null {
    const messageId = this.nestedActivityStripMessageId;
    return messageId === null ? null : this.activityBoundaryStatus(messageId);
  }
}
