import { action, compareShallow, computed, computedStruct, observableRef } from "mobx";
import type { OpenTarget } from "../../history/open-target.ts";
import type { ThreadMessage } from "../../records/messages.ts";
import type { MessageView } from "../messages/message-views.ts";
import type { ThreadDisplay } from "../thread-display.ts";
import { ActivityExpansion } from "./activity-expansion.ts";
import { buildRenderBlocks, haveSameRows } from "./build-render-blocks.ts";
import { turnDurationMs } from "./durations.ts";
import { type RenderBlock, renderBlocksEqual, segmentRowKey } from "./render-block.ts";

type Rows = readonly RenderBlock[];

/** The rows of one message, and all that they were built from. */
interface Slice {
  message: ThreadMessage;
  contextKey: string;
  /** The user's choice, or the lack of one, for each container that was met. */
  overrides: [key: string, isExpanded: boolean | undefined][];
  rows: Rows;
}

/** What is the same for all messages of a pass. */
interface ListFacts {
  tailIds: readonly string[];
  heldOpenIds: readonly string[];
  hasMoreAbove: boolean;
  lastIndex: number;
  locale: string | undefined;
}

const noRows: Rows = [];

/**
 * The transcript as one list of rows. The settled messages and the live reply are built apart, so
 * that a frame of the stream costs the same in any thread. A row, and the list, stay the same
 * objects while nothing in them changes.
 */
export class ThreadRenderBlocks {
  readonly activityExpansion = new ActivityExpansion();
  /** The replies whose work stays as open as it was while they streamed. The scroller folds it. */
  @observableRef accessor heldOpenIds: readonly string[] = [];
  private readonly slices = new Map<string, Slice>();
  /** The segments with which replies have begun whose earlier steps were not loaded. */
  private readonly firstSegmentKeys = new Set<string>();
  private list = noRows;

  constructor(private readonly display: ThreadDisplay) {}

  @computed get visibleRenderBlocks(): Rows {
    const { before, after } = this.settledRows;
    const rows = before.concat(this.liveRows, after);
    if (!compareShallow(rows, this.list)) this.list = rows;
    return this.list;
  }

  @computed get lastVisibleRenderBlockKey(): string | null {
    return this.visibleRenderBlocks.at(-1)?.key ?? null;
  }

  /** The messages that are being written. */
  @computedStruct get streamingIds(): readonly string[] {
    return [...new Set(this.listFacts.tailIds)];
  }

  @action toggleActivityContainer(key: string, isExpanded: boolean) {
    if (!isExpanded) this.display.scroll.unpinFollow();
    this.activityExpansion.toggle(key, isExpanded);
  }

  /** The runs of a turn have rows only once the turn is open. */
  @action expandContainersForMessage(messageId: string) {
    for (const type of ["turn", "run"]) {
      for (const { header, messageId: ownerId } of this.visibleRenderBlocks) {
        if (ownerId !== messageId || header?.containerType !== type || header.expanded) continue;
        this.activityExpansion.set(header.key, true);
      }
    }
  }

  /** The first row of a message, which is loaded if need be; -1 when there is none. */
  async resolveRenderBlockIndex(messageId: string): Promise<number> {
    if (this.firstIndexOf(messageId) < 0) {
      await this.display.thread?.history.ensureLoadedThrough(messageId);
    }
    return this.firstIndexOf(messageId);
  }

  async resolveFindRenderBlockIndex(target: OpenTarget & { messageId: string }): Promise<number> {
    const { messageId, segmentId, segmentOrder } = target;
    const isWanted = Boolean(segmentId) || typeof segmentOrder === "number";
    // A saved reply holds only its newest segments.
    const isLoaded = isWanted
      ? this.segmentIndexOf(messageId, segmentId, segmentOrder) >= 0
      : this.firstIndexOf(messageId) >= 0;
    if (!isLoaded) await this.display.thread?.history.prepareOpenTarget(target);
    return this.renderBlockIndexForSegment(messageId, segmentId, segmentOrder);
  }

  /** Opens the message's containers. A segment without a row gives the first row of its message. */
  renderBlockIndexForSegment(
    messageId: string,
    segmentId?: string | null,
    segmentOrder?: number | null,
  ): number {
    this.expandContainersForMessage(messageId);
    const wanted = this.segmentIndexOf(messageId, segmentId, segmentOrder);
    const index = this.visibleRenderBlocks.findIndex(
      (row) => row.messageId === messageId && row.segmentIndex === wanted,
    );
    return wanted >= 0 && index >= 0 ? index : this.firstIndexOf(messageId);
  }

  @action clear() {
    this.slices.clear();
    this.firstSegmentKeys.clear();
    this.activityExpansion.clear();
    this.heldOpenIds = [];
  }

  @computedStruct private get listFacts(): ListFacts {
    const { hasMoreAbove, messageViews, thread, turnStatus } = this.display;
    // A reply that goes on after a failure keeps its answer where the reader has seen it.
    const floorId = thread?.stream.state.continueFloorMessageId;
    const tailIds = [messageViews.last?.id, turnStatus.streamingMessageId].flatMap((id) =>
      id && id !== floorId && turnStatus.assistantMessageChrome(id).isStreamingTail ? id : [],
    );
    const locale = thread?.runtime.locale.currentLocale;
    return {
      tailIds,
      heldOpenIds: this.heldOpenIds,
      hasMoreAbove,
      lastIndex: messageViews.count - 1,
      locale,
    };
  }

  @computed private get settledRows(): { before: Rows; after: Rows } {
    const { display, listFacts, slices } = this;
    const { settled, count } = display.messageViews;
    const liveIndex = display.livePlace?.index ?? count;
    const before: RenderBlock[] = [];
    const after: RenderBlock[] = [];
    for (const view of settled.values()) {
      const rows = view.index < liveIndex ? before : after;
      for (const row of this.rowsOf(view, listFacts)) rows.push(row);
    }
    if (slices.size > count) {
      const { liveId } = display.messageViews;
      for (const id of slices.keys()) if (!settled.has(id) && id !== liveId) slices.delete(id);
    }
    return { before, after };
  }

  @computed private get liveRows(): Rows {
    const { live } = this.display.messageViews;
    return live ? this.rowsOf(live, this.listFacts) : noRows;
  }

  private rowsOf({ message, index }: MessageView, facts: ListFacts): Rows {
    const { activityExpansion: expansion, slices } = this;
    const isStreamingTail = facts.tailIds.includes(message.id);
    const hasUnloadedAbove = index === 0 && facts.hasMoreAbove;
    const isListEnd = index === facts.lastIndex;
    const durationMs = this.durationOf(message, isStreamingTail);
    const isHeldOpen = facts.heldOpenIds.includes(message.id);
    const contextKey = `${isStreamingTail}:${isHeldOpen}:${hasUnloadedAbove}:${isListEnd}:${durationMs}:${facts.locale}`;

    const held = slices.get(message.id);
    const isCurrent =
      held?.contextKey === contextKey &&
      held.overrides.every(([key, override]) => expansion.overrideFor(key) === override) &&
      haveSameRows(held.message, message);
    if (isCurrent) {
      held.message = message;
      return held.rows;
    }

    const overrides: Slice["overrides"] = [];
    const isExpanded = (key: string, defaultExpanded: boolean) => {
      overrides.push([key, expansion.overrideFor(key)]);
      return expansion.isExpanded(key, defaultExpanded);
    };
    const [first] = message.segments;
    if (first?.order) this.firstSegmentKeys.add(segmentRowKey(message.id, first, 0));
    const wasFirst = (key: string) => this.firstSegmentKeys.has(key);
    const state = { isStreamingTail, isHeldOpen, hasUnloadedAbove, durationMs };
    const context = { ...state, isExpanded, wasFirst };
    const built = buildRenderBlocks(message, context);
    if (isListEnd) (built.at(-1) as RenderBlock).isListEnd = true;
    const rows = held ? keepingEqualRows(built, held.rows) : built;
    slices.set(message.id, { message, contextKey, overrides, rows });
    return rows;
  }

  private durationOf(message: ThreadMessage, streaming: boolean): number {
    if (message.role !== "assistant") return 0;
    const { display } = this;
    return turnDurationMs({
      durationMs: message.duration_ms ?? display.paint?.tree.durationMs,
      createdAt: message.created_at,
      finishedAt: message.finished_at,
      now: () => display.turnStatus.clockMs,
      streaming,
    });
  }

  private firstIndexOf(messageId: string): number {
    return this.visibleRenderBlocks.findIndex((row) => row.messageId === messageId);
  }

  private segmentIndexOf(messageId: string, segmentId?: string | null, order?: number | null) {
    const segments = this.display.messageViewFor(messageId)?.message.segments ?? [];
    return segments.findIndex(
      (segment) =>
        (segmentId && segment.segmentId === segmentId) ||
        (typeof order === "number" && segment.order === order),
    );
  }
}

function keepingEqualRows(built: Rows, held: Rows): Rows {
  let byKey: Map<string, RenderBlock> | undefined;
  const rows = built.map((row, index) => {
    let twin = held[index];
    if (twin?.key !== row.key) {
      byKey ??= new Map(held.map((earlier) => [earlier.key, earlier]));
      twin = byKey.get(row.key);
    }
    return twin && renderBlocksEqual(twin, row) ? twin : row;
  });
  return compareShallow(rows, held) ? held : rows;
}
