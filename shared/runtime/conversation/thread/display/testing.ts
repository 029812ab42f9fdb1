import type { JsonRecord } from "../../../../types/chat.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Segment, ToolCallSegment } from "../records/segments.ts";

export const said = (content: string): Segment => ({ type: "text", content });
export const thought = (content = "Hm."): Segment => ({ type: "thinking", content });

export function call(name: string, input: JsonRecord = {}, more: Partial<ToolCallSegment> = {}) {
  return { type: "tool_call", id: "", name, input, status: "success", ...more } as const;
}

export const read = (path: string, more?: Partial<ToolCallSegment>) =>
  call("fs", { action: "read", path }, more);

export function numbered(segments: readonly Segment[]): Segment[] {
  return segments.map((segment, order) => ({
    ...segment,
    order,
    ...(segment.type === "tool_call" && { id: `call-${order}` }),
  }));
}

/** The message "q<turn>" and its finished reply "a<turn>", which took five seconds. */
export function turnOf(
  turn: number,
  segments: readonly Segment[],
  more: Partial<ThreadMessage> = {},
): [ThreadMessage, ThreadMessage] {
  const placed = { turn_order: turn, created_at: 1_700_000_000_000 + turn };
  return [
    {
      ...placed,
      id: `q${turn}`,
      role: "user",
      global_message_order: 2 * turn - 1,
      segments: [said(`Question ${turn}`)],
    },
    {
      ...placed,
      id: `a${turn}`,
      role: "assistant",
      global_message_order: 2 * turn,
      reply_to_message_id: `q${turn}`,
      turn_outcome: "completed",
      finished_at: placed.created_at + 5000,
      segments: numbered(segments),
      ...more,
    },
  ];
}
