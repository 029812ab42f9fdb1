/*
 * Works out what a tool call segment becomes after one event about it, leaving the segment passed
 * in unchanged: the caller gets the same object back or a copy. The status the call already has
 * decides how much a late or repeated event may still change.
 */
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import type { EventOf } from "../protocol/thread-events.ts";
import type { ToolCallSegment } from "../records/segments.ts";

export type ToolCallEvent = EventOf<
  | "tool_started"
  | "tool_call_committed"
  | "tool_status_changed"
  | "tool_meta_updated"
  | "tool_result"
  | "tool_action_required"
>;

/** A tool call after an event about it. */
export function changeToolCall(call: ToolCallSegment, event: ToolCallEvent): ToolCallSegment {
  const { status, input, meta } = call;
  switch (event.type) {
    case "tool_started": {
      // A late start returns the very same object; a call that ended in error goes back to
      // running.
      if (status === "success" || status === "awaiting_action") return call;
      // The path read from the input wins over the one in meta. With neither, the input gets no
      // path key.
      const path = input.path ?? event.meta?.path;
      return {
        ...call,
        name: call.name || event.name,
        status: "running",
        meta: event.meta ? { ...meta, ...event.meta } : meta,
        input: path === undefined ? input : { ...input, path },
      };
    }
    case "tool_call_committed": {
      // An input that is missing or normalizes to no keys leaves what was read so far in place.
      const committed = normalizeToolInput(event.input ?? {});
      // Committing moves just a pending call on, so one that has already finished or awaits an
      // action keeps its status.
      return {
        ...call,
        name: event.name,
        input: Object.keys(committed).length > 0 ? committed : input,
        status: status === "pending" ? "running" : status,
      };
    }
    case "tool_status_changed":
      if (status === "success") return call;
      return { ...call, status: event.status, errorText: event.errorText ?? call.errorText };
    case "tool_meta_updated": {
      const named = { ...call, name: call.name || (event.name ?? "") };
      if (status === "success" || status === "error") return named;
      return { ...named, status: "running", meta: { ...meta, ...event.meta } };
    }
    case "tool_result": {
      const named = { ...call, name: call.name || (event.name ?? "") };
      // An error after a success adds at most a missing name, while a success after an error
      // replaces it and clears errorText.
      if (status === "success" && event.status === "error") return named;
      const { content } = event;
      return {
        ...named,
        status: event.status,
        result: content,
        errorText: event.status === "error" && typeof content === "string" ? content : undefined,
        resultRow: event.row ?? call.resultRow,
        resultItems: event.items ?? call.resultItems,
        resultTotal: event.total ?? call.resultTotal,
        resultFiles: event.files ?? call.resultFiles,
        meta: event.meta ? { ...meta, ...event.meta } : meta,
      };
    }
    case "tool_action_required": {
      const { requiredAction } = event;
      return { ...call, status: "awaiting_action", meta: { ...meta, requiredAction } };
    }
  }
}
