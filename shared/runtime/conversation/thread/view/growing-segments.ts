import { bySegmentOrder, segmentKey } from "../records/merge-segments.ts";
import {
  isActiveToolCall,
  isToolCall,
  type Segment,
  segmentContentLength,
} from "../records/segments.ts";

/**
 * The segments of the live reply. The stream hands in its newest ones in every frame, and only
 * those that have changed cost anything, however long the reply is.
 */
export class GrowingSegments {
  private readonly seen = new WeakSet<Segment>();
  private readonly positions = new Map<string, number>();

  constructor(public list: readonly Segment[]) {
    this.index();
  }

  /** The list stays the same object when nothing in it has changed. */
  add(segments: readonly Segment[]): readonly Segment[] {
    let changed: Segment[] | undefined;
    let isOutOfOrder = false;
    for (const segment of segments) {
      if (this.seen.has(segment)) continue;
      this.seen.add(segment);
      const key = segmentKey(segment);
      const list = changed ?? this.list;
      const position = this.positions.get(key) ?? list.length;
      const held = list[position];
      if (held && (held === segment || isAhead(held, segment))) continue;
      const last = list.at(-1);
      if (!held && last && bySegmentOrder(last, segment) > 0) isOutOfOrder = true;
      changed ??= this.list.slice();
      changed[position] = segment;
      this.positions.set(key, position);
    }
    if (changed) this.list = isOutOfOrder ? changed.sort(bySegmentOrder) : changed;
    if (isOutOfOrder) this.index();
    return this.list;
  }

  private index() {
    for (const [position, segment] of this.list.entries()) {
      this.positions.set(segmentKey(segment), position);
    }
  }
}

/** A reply that is sent again from its start passes through states that were shown long ago. */
function isAhead(held: Segment, incoming: Segment): boolean {
  if (isToolCall(held)) return !isActiveToolCall(held) && isActiveToolCall(incoming);
  return segmentContentLength(held) > segmentContentLength(incoming);
}
