import type { ToolCallBadge } from "../../../../tools/tool-call-badge.ts";
import type { ToolBodyPaint } from "../../tool-calls/tool-body-paint.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { EmptyAssistantStatus } from "./message-chrome.ts";

/** A transcript as plain data, for a window that has no thread. */
export interface ThreadDisplaySnapshot {
  messages: readonly ThreadMessage[];
  tree: {
    isStreamingTail: boolean;
    streamingAssistantMessageId: string | null;
    durationMs: number | null;
    expandedKeys: readonly string[];
    expansion: Record<string, boolean>;
    hasMoreAbove: boolean;
    emptyAssistantStatus: EmptyAssistantStatus | null;
  };
  /** By the id of the tool call. */
  badges: Record<string, ToolCallBadge>;
  bodies: Record<string, ToolBodyPaint>;
}
