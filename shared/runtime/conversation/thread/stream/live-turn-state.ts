/*
 * Keeps the MobX state that tells whether a turn streams, which reply it fills and how the last
 * one ended. A turn goes from `beginStreaming` or `startActiveTurn` to `markEnded`, and
 * `markResumed` can set an ended one streaming again. The live segments themselves stay in the
 * reducer given to the constructor: `markEnded` copies them into the turn, while forgetting a turn
 * clears them there.
 */
import { action, observable, observableRef } from "mobx";
import type { ThreadStatus } from "../../../../types/chat.ts";
import type { StreamEndReason } from "../connection/stream-host.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Segment } from "../records/segments.ts";
import type { LiveSegmentReducer } from "./live-segment-reducer.ts";

export interface ActiveTurn {
  id: string;
  /** The message that the turn answers. */
  userMessageId?: string;
  assistantMessageId: string | null;
  modelId: string | null;
  state: "streaming" | StreamEndReason;
  /** Empty while the turn streams; then the live segments as it ended. */
  segments: readonly Segment[];
  startedAt: number;
  stoppedAt?: number;
}

/** Which turn is live here, or how the last one ended. */
export class LiveTurnState {
  /**
   * Observed by reference only, so a change inside the object would go unnoticed. The methods
   * below therefore put a new object in its place.
   */
  @observableRef accessor activeTurn: ActiveTurn | null = null;
  /** Only "idle" and "streaming" occur. */
  @observable accessor streamState: ThreadStatus = "idle";
  @observable accessor hasStreamEnded = false;
  @observable accessor lastEndReason: StreamEndReason | null = null;
  /** The message that the live segments belong to. */
  @observable accessor assistantMessageId: string | null = null;
  /** A saved reply whose segments the live turn goes on from. */
  @observable accessor continueFloorMessageId: string | null = null;

  constructor(private readonly events: LiveSegmentReducer) {}

  /** The newest segments of the reply; all of them are in the view. */
  get liveSegments(): readonly Segment[] {
    return this.events.liveSegments;
  }

  @action beginStreaming(userMessageId: string, modelId: string | null) {
    this.forgetTurn();
    // Has to follow `forgetTurn`: the new turn copies `assistantMessageId`, which would otherwise
    // still name the earlier reply.
    this.startActiveTurn(userMessageId, modelId);
    this.markResumed();
  }

  @action startActiveTurn(userMessageId: string | undefined, modelId: string | null) {
    this.activeTurn = {
      id: crypto.randomUUID(),
      userMessageId,
      assistantMessageId: this.assistantMessageId,
      modelId,
      state: "streaming",
      segments: [],
      startedAt: Date.now(),
    };
  }

  @action setAssistantMessageId(assistantMessageId: string) {
    this.assistantMessageId = assistantMessageId;
    const turn = this.activeTurn;
    // A turn that has ended keeps the reply id it ended with; only the field above moves on.
    if (turn?.state === "streaming") this.activeTurn = { ...turn, assistantMessageId };
  }

  @action setActiveTurnModelId(modelId: string) {
    const turn = this.activeTurn;
    if (turn && turn.modelId !== modelId) this.activeTurn = { ...turn, modelId };
  }

  @action markResumed() {
    this.streamState = "streaming";
    this.hasStreamEnded = false;
    this.lastEndReason = null;
    const turn = this.activeTurn;
    // An ended turn keeps its id and start time but gives up its segment copy and stop time. One
    // that still streams is left untouched.
    if (turn && turn.state !== "streaming") {
      this.activeTurn = { ...turn, state: "streaming", segments: [], stoppedAt: undefined };
    }
  }

  @action markEnded(reason: StreamEndReason, modelId: string | null) {
    // Without a turn, one is made here with no user message, so that the reason and the last
    // segments have a holder.
    if (!this.activeTurn) this.startActiveTurn(undefined, modelId);
    this.activeTurn &&= {
      ...this.activeTurn,
      state: reason,
      segments: [...this.liveSegments],
      stoppedAt: Date.now(),
    };
    this.streamState = "idle";
    this.hasStreamEnded = true;
    this.lastEndReason = reason;
    this.continueFloorMessageId = null;
  }

  @action forgetTurn() {
    this.events.clearLiveSegments();
    this.activeTurn = null;
    this.assistantMessageId = null;
    this.continueFloorMessageId = null;
  }

  /**
   * An empty list changes nothing. Otherwise one match is enough to drop the turn, be it the
   * turn's own id, its user message or its reply. Missing ids match nothing.
   */
  @action forgetCompletedTurns(ids: readonly string[]) {
    if (ids.length === 0) return;
    const isListed = (id: string | null | undefined) => Boolean(id && ids.includes(id));
    const turn = this.activeTurn;
    if ([turn?.id, turn?.userMessageId, turn?.assistantMessageId].some(isListed)) {
      this.activeTurn = null;
    }
    if (isListed(this.assistantMessageId)) this.assistantMessageId = null;
    this.events.clearLiveSegments();
  }

  @action markContinueFloor(message: ThreadMessage) {
    this.continueFloorMessageId = message.id;
  }

  @action clearContinueFloor() {
    this.continueFloorMessageId = null;
  }
}
