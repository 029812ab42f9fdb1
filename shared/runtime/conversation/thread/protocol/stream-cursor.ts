/**
 * Remembers how far a stream was read and answers whether an event is new, on three scales: the
 * sequence within an epoch, the kinds seen at a position, and the delta index at a position. The
 * `shouldApply` methods ask and record in one step, so the same numbered event is refused when it
 * is asked about again. Events whose id is empty or whose number is not finite are let through
 * unrecorded. `watchQuery` turns the state into the point from which a watch goes on, `settle`
 * trims it, and `snapshot` and `restore` carry it from one cursor to another.
 */
export interface GateVerdict {
  apply: boolean;
  /** How many events are missing before this one; 0 for one that was seen. */
  gap: number;
}

/**
 * Maps and sets are written as arrays of their entries, because JSON cannot carry a Map or a Set.
 */
export interface StreamCursorSnapshot {
  orderSeen: [messageId: string, order: number][];
  deltaSeen: [deltaKey: string, deltaIndex: number][];
  nonDeltaSeen: string[];
  settledThrough: [messageId: string, order: number][];
  epochId: string | null;
  lastSequence: number;
}

/** The events that happen once at a position. */
const orderKinds = [
  "segment_snapshot",
  "segment_start",
  "thinking_done",
  "summary",
  "tool_call_start",
  "tool_call",
  "tool_result",
] as const;
export type OrderKind = (typeof orderKinds)[number];

/**
 * Both verdicts are shared objects handed out for many events, so a caller must not change them.
 */
const applied: GateVerdict = { apply: true, gap: 0 };
const alreadySeen: GateVerdict = { apply: false, gap: 0 };

/**
 * Order 3 of message `m1` gives `m1|3`. `settle` has to build the same key to delete it.
 */
export function deltaKey(messageId: string | undefined, order: number | undefined): string {
  return `${messageId}|${order}`;
}

/**
 * The kind is part of the key, so a `tool_call_start` and a `tool_result` at the same order each
 * apply once.
 */
export function eventKey(messageId: string, order: number, kind: OrderKind): string {
  return `${messageId}|${order}|${kind}`;
}

/** How far a turn's stream has been read. It alone decides whether an event is new. */
export class StreamCursor {
  private orderSeen = new Map<string, number>();
  private deltaSeen = new Map<string, number>();
  private nonDeltaSeen = new Set<string>();
  /** Up to this order a message is finished, and its keys are forgotten. */
  private settledThrough = new Map<string, number>();
  private epochId: string | null = null;
  /**
   * -1 stands for nothing read yet, which makes 0 the first number that follows without a gap.
   */
  private lastSequence = -1;

  get sequenceCursor(): { epochId: string | null; sequence: number } {
    return { epochId: this.epochId, sequence: this.lastSequence };
  }

  /**
   * Chosen by the highest order reached, not by arrival. On a tie the message that was entered
   * first stays.
   */
  get latestMessageId(): string | null {
    let latest: [string, number] | undefined;
    for (const seen of this.orderSeen) if (!latest || seen[1] > latest[1]) latest = seen;
    return latest?.[0] ?? null;
  }

  /** What a watch asks for; empty for the turn from its start. */
  get watchQuery(): string {
    const messageId = this.latestMessageId;
    if (messageId === null) return "";
    // Orders and deltas are tested with `>= 0` because 0 is a real position. With order 3 and
    // delta 7 read, the query has `afterOrder=3&afterDelta=7`; a part that is still -1 is left
    // out.
    const { order, delta } = this.cursorFor(messageId);
    return [
      `messageId=${encodeURIComponent(messageId)}`,
      order >= 0 && `afterOrder=${order}`,
      delta >= 0 && `afterDelta=${delta}`,
      this.epochId && `afterEpoch=${encodeURIComponent(this.epochId)}`,
      this.lastSequence >= 0 && `afterSequence=${this.lastSequence}`,
    ]
      .filter(Boolean)
      .join("&");
  }

  /**
   * The delta belongs to the highest order only. It is -1 when that position had no delta or has
   * been settled.
   */
  cursorFor(messageId: string): { order: number; delta: number } {
    const order = this.orderSeen.get(messageId) ?? -1;
    return { order, delta: this.deltaSeen.get(deltaKey(messageId, order)) ?? -1 };
  }

  shouldApplySequence(epochId: string, sequence: number): GateVerdict {
    if (!epochId || !Number.isFinite(sequence)) return applied;
    // Numbering starts anew with each epoch. The epoch is taken over even if its first event is
    // then refused: starting at sequence 4 reports a gap of 4.
    if (epochId !== this.epochId) {
      this.epochId = epochId;
      this.lastSequence = -1;
    }
    const verdict = follows(this.lastSequence, sequence);
    // After a gap the last number stays, so the missing events can still be applied when they
    // come.
    if (verdict.apply) this.lastSequence = sequence;
    return verdict;
  }

  /**
   * Never reports a gap: orders may be skipped, and only a repeated kind or a settled position is
   * refused.
   */
  shouldApplyOrder(messageId: string, order: number, kind: OrderKind): GateVerdict {
    if (!messageId || !Number.isFinite(order)) return applied;
    const key = eventKey(messageId, order, kind);
    if (this.isSettled(messageId, order) || this.nonDeltaSeen.has(key)) return alreadySeen;
    this.nonDeltaSeen.add(key);
    this.reach(messageId, order);
    return applied;
  }

  shouldApplyDelta(messageId: string, order: number, deltaIndex: number): GateVerdict {
    if (!messageId || !Number.isFinite(order) || !Number.isFinite(deltaIndex)) return applied;
    if (this.isSettled(messageId, order)) return alreadySeen;
    const key = deltaKey(messageId, order);
    const verdict = follows(this.deltaSeen.get(key) ?? -1, deltaIndex);
    // A refused piece changes nothing, so the same index is still expected next.
    if (!verdict.apply) return verdict;
    this.deltaSeen.set(key, deltaIndex);
    this.reach(messageId, order);
    return applied;
  }

  /** Nothing more comes for this position or those before it. Keeps a long reply's snapshot small. */
  settle(messageId: string, order: number) {
    // The border only rises: settling order 2 after order 5 leaves it at 5, but still deletes the
    // keys of order 2.
    if (!this.isSettled(messageId, order)) this.settledThrough.set(messageId, order);
    this.deltaSeen.delete(deltaKey(messageId, order));
    for (const kind of orderKinds) this.nonDeltaSeen.delete(eventKey(messageId, order, kind));
  }

  reset() {
    for (const seen of [this.orderSeen, this.deltaSeen, this.nonDeltaSeen, this.settledThrough]) {
      seen.clear();
    }
    this.epochId = null;
    this.lastSequence = -1;
  }

  snapshot(): StreamCursorSnapshot {
    return {
      orderSeen: [...this.orderSeen],
      deltaSeen: [...this.deltaSeen],
      nonDeltaSeen: [...this.nonDeltaSeen],
      settledThrough: [...this.settledThrough],
      epochId: this.epochId,
      lastSequence: this.lastSequence,
    };
  }

  /**
   * Fields that the snapshot lacks keep their present value. An `epochId` of null is a value and
   * is taken over.
   */
  restore(snapshot: Partial<StreamCursorSnapshot>) {
    if (snapshot.orderSeen) this.orderSeen = new Map(snapshot.orderSeen);
    if (snapshot.deltaSeen) this.deltaSeen = new Map(snapshot.deltaSeen);
    if (snapshot.nonDeltaSeen) this.nonDeltaSeen = new Set(snapshot.nonDeltaSeen);
    if (snapshot.settledThrough) this.settledThrough = new Map(snapshot.settledThrough);
    if (snapshot.epochId !== undefined) this.epochId = snapshot.epochId;
    if (typeof snapshot.lastSequence === "number") this.lastSequence = snapshot.lastSequence;
  }

  private isSettled(messageId: string, order: number): boolean {
    return order <= (this.settledThrough.get(messageId) ?? -1);
  }

  /**
   * A late event at a lower order does not pull the resume point back.
   */
  private reach(messageId: string, order: number) {
    if (order > (this.orderSeen.get(messageId) ?? -1)) this.orderSeen.set(messageId, order);
  }
}

/**
 * With 4 as the last number, 4 was seen, 5 applies, and 7 is refused with a gap of 2, for 5 and 6.
 */
function follows(last: number, next: number): GateVerdict {
  if (next <= last) return alreadySeen;
  return next === last + 1 ? applied : { apply: false, gap: next - last - 1 };
}
