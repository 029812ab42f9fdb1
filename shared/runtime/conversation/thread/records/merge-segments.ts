import { isActiveToolCall, isToolCall, type Segment, segmentContentLength } from "./segments.ts";

/** What the saved and the live form of one segment have in common. */
export function segmentKey(segment: Segment): string {
  if (isToolCall(segment)) return `tool:${segment.id}`;
  return `${segment.type}:${segment.order ?? segment.segmentId ?? ""}`;
}

export function bySegmentOrder(a: Segment, b: Segment): number {
  return (a.order ?? 0) - (b.order ?? 0);
}

/** Lays `incoming` over `base`, but never shortens a text or reopens a call that `base` has ended. */
export function mergeSegments(base: readonly Segment[], incoming: readonly Segment[]): Segment[] {
  const merged = new Map(base.map((segment) => [segmentKey(segment), segment]));
  for (const segment of incoming) {
    const key = segmentKey(segment);
    const held = merged.get(key);
    if (!held || !outranks(held, segment)) merged.set(key, segment);
  }
  return [...merged.values()].sort(bySegmentOrder);
}

/**
 * The same for a live reply, in every frame. One that goes on from its saved row begins with the
 * same segments, and needs no keys.
 */
export function overlaySegments(saved: readonly Segment[], live: readonly Segment[]): Segment[] {
  const merged = live.slice();
  for (let index = 0; index < saved.length; index++) {
    const [held, incoming] = [saved[index] as Segment, live[index]];
    if (held === incoming) continue;
    if (!incoming || segmentKey(held) !== segmentKey(incoming)) return mergeSegments(saved, live);
    if (outranks(held, incoming)) merged[index] = held;
  }
  return merged;
}

function outranks(held: Segment, incoming: Segment): boolean {
  if (!isToolCall(held) || !isToolCall(incoming)) {
    return segmentContentLength(held) > segmentContentLength(incoming);
  }
  if (held.status === "awaiting_action") return incoming.status === "success";
  return !isActiveToolCall(held);
}
