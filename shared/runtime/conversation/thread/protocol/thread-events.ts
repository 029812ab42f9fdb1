/*
 * Defines the events that change a live turn as one table from event name to payload. `EventOf`
 * adds the name as `type`, and `ThreadEvent` is the union over the whole table, so a check of
 * `type` narrows an event to its own fields.
 */
import type {
  DeltaPosition,
  JsonRecord,
  RequiredAction,
  SegmentPosition,
  SegmentType,
  ToolCallMeta,
  ToolCallStatus,
  ToolOutput,
} from "../../../../types/chat.ts";
import type { Segment } from "../records/segments.ts";

/** Without a position, a call that is not live yet is passed over. */
type ToolCallRef = Partial<SegmentPosition> & { toolUseId: string; name?: string };

/**
 * The keys are the `type` values themselves. A new entry joins `ThreadEvent` at once, and a switch
 * meant to be exhaustive then has to handle it.
 */
interface EventFields {
  replay_state: { active: boolean };
  stream_error: { content: string; code?: string };
  segment_snapshot: SegmentPosition & { segmentId: string; segment: Segment };
  segment_started: SegmentPosition & {
    segmentId: string;
    segmentType: SegmentType;
    spaceId?: string;
  };
  text_delta: DeltaPosition & { content: string };
  thinking_delta: DeltaPosition & { content: string };
  thinking_done: Partial<SegmentPosition> & { completedAt: number };
  summary: SegmentPosition & { content: string };
  tool_started: SegmentPosition & { toolUseId: string; name: string; meta?: ToolCallMeta };
  tool_input_delta: DeltaPosition & { toolUseId: string; delta: string };
  tool_call_committed: SegmentPosition & { toolUseId: string; name: string; input?: JsonRecord };
  tool_meta_updated: ToolCallRef & { meta: ToolCallMeta };
  tool_status_changed: { toolUseId: string; status: ToolCallStatus; errorText?: string };
  tool_result: ToolCallRef & ToolOutput & { status: ToolCallStatus; meta?: ToolCallMeta };
  tool_action_required: { requiredAction: RequiredAction };
  turn_done: { messageId?: string };
  edit_cutoff_set: { messageId: string | null };
  edit_hidden_ids_set: { messageIds: readonly string[] };
  /**
   * `unknown` adds nothing in an intersection, so this event consists of its `type` alone.
   */
  thread_switched: unknown;
}

/**
 * Builds one object type per name and then indexes the map, which keeps each payload tied to its
 * own name. `EventOf<"turn_done">` is `{ type: "turn_done" } & { messageId?: string }`.
 */
export type EventOf<Type extends keyof EventFields> = {
  [Each in Type]: { type: Each } & EventFields[Each];
}[Type];

/** What changes the live turn: decoded from the service's stream, or made here. */
export type ThreadEvent = EventOf<keyof EventFields>;
