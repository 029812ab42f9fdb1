/*
 * Gives each segment of a message a view with its row key, its streaming flag and its find hits,
 * and returns the same object for as long as none of these has changed. viewFor runs the lookup
 * within `narrowed`; `read` works out the present values and compares them with the view held for
 * that segment. Rows can therefore tell by identity whether they have anything new to draw.
 */
import { compareShallow } from "mobx";
import { narrowed } from "../../../../ground/stores/narrowed.ts";
import type { Segment } from "../../records/segments.ts";
import { segmentRowKey } from "../blocks/render-block.ts";
import type { ThreadDisplay } from "../thread-display.ts";

export interface FindRange {
  start: number;
  end: number;
  active?: boolean;
}

/** What a row reads of a hit of the find bar. */
export interface FindMatch {
  segmentId?: string | null;
  segmentOrder?: number | null;
  text: string;
  range: FindRange;
}

export interface FindContext {
  findMatches?: readonly FindMatch[];
  findRanges?: readonly FindRange[];
}

export interface SegmentView {
  segment: Segment;
  index: number;
  key: string;
  /** The last segment of the reply that streams. */
  isStreaming: boolean;
  findMatches: readonly FindMatch[];
  findRanges: readonly FindRange[];
}

/** A segment keeps its view, and its row rests, while the rest of its message changes. */
export class SegmentViews {
  /**
   * Keyed by the segment object: a replaced segment starts without a view, and the old entry can
   * be collected along with its segment.
   */
  private readonly known = new WeakMap<Segment, { messageId: string; view: SegmentView }>();

  constructor(private readonly display: ThreadDisplay) {}

  viewFor(messageId: string, index: number, find: FindContext = {}): SegmentView | null {
    return narrowed(() => this.read(messageId, index, find.findMatches ?? []));
  }

  private read(messageId: string, index: number, matches: readonly FindMatch[]) {
    const { display, known } = this;
    const segments = display.messageViewFor(messageId)?.message.segments;
    const segment = segments?.[index];
    if (!segment) return null;
    // Of three segments only index 2 gets as far as isGrowing. The earlier ones stop at the first
    // condition.
    const isStreaming = index === segments.length - 1 && this.isGrowing(messageId);
    // Either the id or the order is enough. A segment without an order goes by its index, so at
    // index 2 it takes a hit with segmentOrder 2.
    const findMatches = matches.filter(
      ({ segmentId, segmentOrder }) =>
        (segmentId && segmentId === segment.segmentId) || segmentOrder === (segment.order ?? index),
    );

    const held = known.get(segment);
    // The filter gives a new array at each call, hence the shallow comparison of the hits;
    // comparing the arrays themselves would never find the held view current.
    const isCurrent =
      held?.messageId === messageId &&
      held.view.index === index &&
      held.view.isStreaming === isStreaming &&
      compareShallow(held.view.findMatches, findMatches);
    if (isCurrent) return held.view;
    const key = segmentRowKey(messageId, segment, index);
    const findRanges = findMatches.map(({ range }) => range);
    const view = { segment, index, key, isStreaming, findMatches, findRanges };
    known.set(segment, { messageId, view });
    return view;
  }

  /** The last words of a turn are still being revealed when it has ended. */
  private isGrowing(messageId: string): boolean {
    const { messageViews, thread, turnStatus } = this.display;
    if (turnStatus.isMessageCurrentlyStreaming(messageId)) return true;
    return messageId === messageViews.liveId && Boolean(thread?.stream.isTextBehind);
  }
}
