/*
 * Turns the event stream of a reply into an ordered list of text and tool segments. Each event is
 * led by its type to a method that builds a new segment object, and `put` places it in the list
 * and the indexes, while `forget` clears the indexes again. The list and the indexes must
 * therefore change together. Changes only raise a flag until `announce` reports them, so code that
 * reads without observing sees them earlier than observers do. The state of an edit is observable
 * by itself and decides which messages `visibleMessages` lets through.
 */
import { action, createAtom, observable, observableRef } from "mobx";
import type { SegmentPosition, TextSegmentType } from "../../../../types/chat.ts";
import { deltaKey } from "../protocol/stream-cursor.ts";
import type { EventOf, ThreadEvent } from "../protocol/thread-events.ts";
import type { ThreadMessage } from "../records/messages.ts";
import {
  isActiveToolCall,
  isToolCall,
  type Segment,
  segmentContentLength,
  type TextSegment,
  type ToolCallSegment,
} from "../records/segments.ts";
import { changeToolCall, type ToolCallEvent } from "./tool-call-changes.ts";
import { ToolInputReader } from "./tool-input-reader.ts";

/**
 * Builds the segments of the live reply from its events. Observers hear of changes only through
 * `announce`, which the stream calls once a frame.
 */
export class LiveSegmentReducer {
  @observable accessor editCutoffMessageId: string | null = null;
  /**
   * Only the reference is observed, so the set has to be replaced; adding to it would go
   * unnoticed.
   */
  @observableRef accessor editHiddenMessageIds: ReadonlySet<string> = new Set();
  /** The text that was written to last. */
  lastTextSegment: TextSegment | null = null;

  private segments: Segment[] = [];
  private readonly changes = createAtom("liveSegments");
  private hasChanged = false;
  /**
   * Finds a segment by message and order, without a walk through the list.
   */
  private readonly orderIndex = new Map<string, Segment>();
  private readonly toolIndex = new Map<string, ToolCallSegment>();
  /**
   * Ids that were announced for a place before its first content; the segment takes its id from
   * here when it is created.
   */
  private readonly announcedIds = new Map<string, string>();
  /**
   * How many characters the pieces of a text have brought. The text itself is longer when it came
   * whole from elsewhere, or while the reply is sent again from its start.
   */
  private readonly receivedLengths = new Map<string, number>();
  /** The calls that the service has confirmed; the others go when the turn ends. */
  private readonly committedToolIds = new Set<string>();
  /**
   * A reader lives from the first piece of a call's input until the input is settled or the call
   * is forgotten.
   */
  private readonly inputReaders = new Map<string, ToolInputReader>();

  /** In ascending order. The list changes in place, its segments never do. */
  get liveSegments(): readonly Segment[] {
    this.changes.reportObserved();
    return this.segments;
  }

  /** Whether a copy of the segments alone would tell where each next piece belongs. */
  get isResumable(): boolean {
    // An open reader holds raw input that is still incomplete, and a copy of the segments doesn't
    // include the reader.
    if (this.inputReaders.size > 0) return false;
    for (const [key, received] of this.receivedLengths) {
      const held = this.orderIndex.get(key);
      // If 10 characters are held and a replay has brought only 4 of them, the next piece belongs
      // at 4, but the copy would suggest 10.
      if (held && received < segmentContentLength(held)) return false;
    }
    return true;
  }

  toolSegment(toolUseId: string): ToolCallSegment | undefined {
    return this.toolIndex.get(toolUseId);
  }

  segmentAt(messageId: string, order: number): Segment | undefined {
    return this.orderIndex.get(deltaKey(messageId, order));
  }

  uncommittedToolStartIds(messageId: string): string[] {
    return this.segments
      .filter(isToolCall)
      .filter((call) => call.messageId === messageId && !this.committedToolIds.has(call.id))
      .map(({ id }) => id);
  }

  apply(event: ThreadEvent) {
    switch (event.type) {
      case "text_delta":
        return this.appendText(event, "text");
      case "thinking_delta":
        return this.appendText(event, "thinking");
      case "summary":
        return this.writeText(event, "summary", () => event.content);
      case "thinking_done":
        return this.endThought(event);
      case "segment_started":
        // Creates no segment yet, so a place that never gets any content doesn't show up in the
        // list.
        return void this.announcedIds.set(deltaKey(event.messageId, event.order), event.segmentId);
      case "segment_snapshot": {
        const { segment, segmentId, messageId, order } = event;
        return this.applySnapshot({ ...segment, segmentId, messageId, order });
      }
      case "tool_input_delta":
        return this.appendToolInput(event);
      case "turn_done":
        return this.dropUncommittedCalls(event.messageId);
      case "edit_cutoff_set":
      case "edit_hidden_ids_set":
        return this.applyEdit(event);
      case "thread_switched":
        return this.reset();
      case "replay_state":
      case "stream_error":
        return;
      default:
        return this.applyToCall(event);
    }
  }

  /** Takes a segment that was read before: the next piece follows its text. */
  restore(segment: Segment) {
    this.applySnapshot(segment);
    // A snapshot leaves the count alone if the segment is already held. Here it is set in either
    // case, so that the next piece is appended whole.
    this.receivedLengths.set(keyOf(segment), segmentContentLength(segment));
  }

  announce() {
    // Frames in which no segment changed don't wake the observers.
    if (!this.hasChanged) return;
    this.hasChanged = false;
    this.changes.reportChanged();
  }

  /** The finished segments at the front that lie `keep` or more before the order that was reached. */
  peekEvictableFront(keep: number, reachedOrder: number): Segment[] {
    // With 100 segments of orders 0 to 99, a `keep` of 80 and 99 reached, the surplus is 0 to 19
    // and all of it may go. A call still active at order 5 ends the run at 4, because only an
    // unbroken front can be dropped.
    const surplus = this.segments.slice(0, Math.max(0, this.segments.length - keep));
    const end = surplus.findIndex(
      (segment) => isActiveToolCall(segment) || (segment.order ?? 0) + keep > reachedOrder,
    );
    return end < 0 ? surplus : surplus.slice(0, end);
  }

  dropFront(count: number) {
    // `splice` takes the segments out of the list, and `forget` clears what the indexes hold about
    // them.
    for (const segment of this.segments.splice(0, count)) this.forget(segment);
  }

  clearLiveSegments() {
    this.dropFront(this.segments.length);
    // `forget` removes only the ids of segments that exist; ids announced for places still without
    // content have to go here.
    this.announcedIds.clear();
    this.lastTextSegment = null;
    this.announce();
  }

  @action reset() {
    this.clearLiveSegments();
    this.editCutoffMessageId = null;
    this.editHiddenMessageIds = new Set();
  }

  /** The messages without those that an edit hides, and with the live one. */
  visibleMessages(messages: readonly ThreadMessage[], live?: ThreadMessage): ThreadMessage[] {
    // `filter` makes a new array, so shortening it below leaves the caller's list as it was.
    const shown = messages.filter(({ id }) => !this.editHiddenMessageIds.has(id));
    // The cutoff message goes together with all that follows it. If it isn't among the shown
    // messages, nothing is cut.
    const cutoff = shown.findIndex(({ id }) => id === this.editCutoffMessageId);
    if (cutoff >= 0) shown.length = cutoff;
    if (!live?.segments.length) return shown;
    // The stored row of the same reply gives way to the live one in its place, so the reply isn't
    // shown twice. A live message without segments is left out.
    const twin = shown.findIndex(({ id, role }) => id === live.id && role === "assistant");
    return twin < 0 ? [...shown, live] : shown.with(twin, live);
  }

  @action private applyEdit(event: EventOf<"edit_cutoff_set" | "edit_hidden_ids_set">) {
    if (event.type === "edit_cutoff_set") this.editCutoffMessageId = event.messageId;
    else this.editHiddenMessageIds = new Set(event.messageIds);
  }

  private appendText(event: EventOf<"text_delta" | "thinking_delta">, type: TextSegmentType) {
    const { messageId, order, deltaIndex, content } = event;
    const key = deltaKey(messageId, order);
    // Piece 0 starts the count again, which is how a replay from the start is recognised.
    const before = deltaIndex === 0 ? 0 : (this.receivedLengths.get(key) ?? 0);
    this.receivedLengths.set(key, before + content.length);
    // Adds only what goes beyond the held text. With `Hello world` held (11), a replayed `Hello`
    // counts 5 and adds nothing; the next piece ` world!` starts at 5, so its first 6 characters
    // are skipped and only `!` is added. Without a replay, both lengths are equal and the whole
    // piece is appended.
    this.writeText(event, type, (held) => held + content.slice(Math.max(0, held.length - before)));
  }

  private writeText(
    { messageId, order }: SegmentPosition,
    type: TextSegmentType,
    write: (held: string) => string,
  ) {
    const key = deltaKey(messageId, order);
    const found = this.orderIndex.get(key);
    const held = found && !isToolCall(found) ? found : undefined;
    const content = write(held?.content ?? "");
    // Empty content creates no segment, but it may still empty one that exists, as a summary
    // replaces the text as a whole.
    if (!held && !content) return;
    this.lastTextSegment = held
      ? { ...held, type: mergeTextSegmentType(held.type, type), content }
      : { type, content, segmentId: this.announcedIds.get(key), messageId, order };
    this.put(this.lastTextSegment, held);
  }

  private endThought({ messageId, order, completedAt }: EventOf<"thinking_done">) {
    // The last thought is taken only if nothing is held at the given place. If another kind of
    // segment is there, the event has no effect.
    const thought =
      this.orderIndex.get(deltaKey(messageId, order)) ??
      this.segments.findLast(({ type }) => type === "thinking");
    if (thought?.type === "thinking") this.put({ ...thought, completedAt }, thought);
  }

  private applySnapshot(segment: Segment) {
    const key = keyOf(segment);
    // The same segment may be held under another order, so it is also looked for by its id and
    // type.
    const held =
      this.orderIndex.get(key) ??
      this.segments.find(
        ({ segmentId, type }) => segmentId === segment.segmentId && type === segment.type,
      );
    // A late snapshot must not shorten what the pieces have built: with 12 characters held, one of
    // 8 is ignored. One of equal length replaces the held segment.
    if (held && segmentContentLength(held) > segmentContentLength(segment)) return;
    // The snapshot may bring another place or call id, and the old index entries would then
    // outlive the call. `put` enters the new ones.
    if (held && isToolCall(held)) this.forget(held);
    this.put(segment, held);
    if (isToolCall(segment)) this.committedToolIds.add(segment.id);
    else this.lastTextSegment = segment;
    // For a new segment, the whole text counts as received. For a held one the count stays, since
    // the pieces still to come go on from their own position.
    if (!held) this.receivedLengths.set(key, segmentContentLength(segment));
  }

  private appendToolInput(event: EventOf<"tool_input_delta">) {
    const held = this.toolIndex.get(event.toolUseId);
    // Pieces that arrive after a call has ended, as in a replay, must not overwrite its final
    // input.
    if (held && !isActiveToolCall(held)) return;
    // A fresh reader for piece 0 keeps input that is sent again from being appended to the first
    // copy.
    if (event.deltaIndex === 0) this.inputReaders.set(event.toolUseId, new ToolInputReader());
    const reader = this.inputReaders.get(event.toolUseId);
    // Without piece 0 there is no reader, and the rest of the input couldn't be read from its
    // middle.
    if (!reader) return;
    reader.push(event.delta);
    const call = held ?? this.newCall(event);
    this.put({ ...call, input: reader.inputOf(call), rawInputJson: reader.rawText }, held);
  }

  private applyToCall(event: ToolCallEvent) {
    const { type } = event;
    const id = type === "tool_action_required" ? event.requiredAction.toolCallId : event.toolUseId;
    const held = this.toolIndex.get(id);
    // An unknown call is created only if the event tells where it belongs; otherwise the event is
    // dropped.
    const call = held ?? (hasPosition(event) ? this.newCall(event) : undefined);
    if (!call) return;
    this.put(changeToolCall(call, event), held);
    // These two leave the input open, so more pieces may follow and the call remains unconfirmed.
    if (type === "tool_started" || type === "tool_meta_updated") return;
    this.inputReaders.delete(id);
    // A change of status closes the input but doesn't confirm the call, so the call can still be
    // dropped when the turn ends.
    if (type !== "tool_status_changed") this.committedToolIds.add(id);
  }

  private newCall(event: SegmentPosition & { toolUseId: string }): ToolCallSegment {
    const { messageId, order, toolUseId: id } = event;
    const identity = { segmentId: this.announcedIds.get(keyOf(event)), messageId, order };
    // The name and input stay empty until later events fill them in.
    return { type: "tool_call", id, name: "", input: {}, status: "running", ...identity };
  }

  private dropUncommittedCalls(messageId: string | undefined) {
    // Without a message id nothing is dropped, and calls of other messages are kept in either
    // case.
    const ids = messageId ? this.uncommittedToolStartIds(messageId) : [];
    const dropped = this.segments.filter((held) => isToolCall(held) && ids.includes(held.id));
    this.segments = this.segments.filter((segment) => !dropped.includes(segment));
    for (const segment of dropped) this.forget(segment);
  }

  /** Nearly all events concern the end of the list, where the search begins. */
  private put(segment: Segment, replaced: Segment | undefined) {
    const { segments } = this;
    // The replaced segment is found by identity, so it must be the very object in the list, not a
    // copy of it.
    if (replaced) segments[segments.lastIndexOf(replaced)] = segment;
    else {
      // Goes behind the last segment whose order isn't higher: order 1 put into 0, 2, 3 lands at
      // index 1. Equal orders keep their order of arrival, and a segment without an order goes to
      // the end.
      const before = segments.findLastIndex(({ order = 0 }) => order <= (segment.order ?? order));
      segments.splice(before + 1, 0, segment);
    }
    this.orderIndex.set(keyOf(segment), segment);
    if (isToolCall(segment)) this.toolIndex.set(segment.id, segment);
    this.hasChanged = true;
  }

  /**
   * Clears the indexes only. The caller has to take the segment out of the list or put another in
   * its place.
   */
  private forget(segment: Segment) {
    const key = keyOf(segment);
    for (const index of [this.orderIndex, this.announcedIds, this.receivedLengths]) {
      index.delete(key);
    }
    this.hasChanged = true;
    // The remaining indexes are keyed by call id, which texts don't have.
    if (!isToolCall(segment)) return;
    for (const index of [this.toolIndex, this.committedToolIds, this.inputReaders]) {
      index.delete(segment.id);
    }
  }
}

function keyOf({ messageId, order }: Partial<SegmentPosition>): string {
  return deltaKey(messageId, order);
}

function hasPosition(
  event: ToolCallEvent,
): event is ToolCallEvent & SegmentPosition & { toolUseId: string } {
  // The type of `order` is tested because 0 is a valid place and would fail a plain truth test.
  return "order" in event && typeof event.order === "number" && Boolean(event.messageId);
}

/** A thought is never shown as an answer. */
function mergeTextSegmentType(a: TextSegmentType, b: TextSegmentType): TextSegmentType {
  // A thought wins over both other types, and a summary wins over plain text: `text` with
  // `summary` gives `summary`, whichever came first.
  if (a === "thinking" || b === "thinking") return "thinking";
  return a === "summary" || b === "summary" ? "summary" : "text";
}
