import { toolCallBadge } from "../../../../tools/tool-call-badge.ts";
import type { AmbientDisplay } from "../../../../types/ambient.ts";
import type { ThreadMessage } from "../../thread/records/messages.ts";
import { isToolCall } from "../../thread/records/segments.ts";
import type { Thread } from "../../thread/thread.ts";
import { paintOfToolStore, type ToolBodyPaint } from "../../tool-calls/tool-body-paint.ts";

/** What lies further back is read in the conversation itself. */
const shownTurns = 10;

/** The end of a conversation, in a form that another process can draw. */
export function buildAmbientDisplay({
  display,
  operations,
  runtime,
  view,
}: Thread): AmbientDisplay {
  const messages = lastTurns(view.visibleMessages);
  const calls = messages.flatMap(({ segments }) => segments.filter(isToolCall));
  const badges: AmbientDisplay["badges"] = {};
  const bodies: AmbientDisplay["bodies"] = {};
  for (const call of calls) {
    const store = operations.toolStores.get(call.id);
    badges[call.id] = store?.badge ?? toolCallBadge(call, runtime.computerSettings.computerMap);
    if (store) bodies[call.id] = withoutPageUrl(paintOfToolStore(store));
  }
  const { blocks, turnStatus } = display;
  const expansion = blocks.activityExpansion.snapshot();
  const snapshot: AmbientDisplay = {
    messages,
    tree: {
      isStreamingTail: turnStatus.isAnyStreaming,
      streamingAssistantMessageId: turnStatus.streamingMessageId,
      durationMs: null,
      expandedKeys: Object.keys(expansion).filter((key) => expansion[key]),
      expansion,
      hasMoreAbove: display.hasMoreAbove || messages.length < view.visibleMessages.length,
      emptyAssistantStatus: turnStatus.emptyAssistantStatus,
    },
    badges,
    bodies,
  };
  return JSON.parse(JSON.stringify(snapshot));
}

/** Looks at no more messages than it answers. */
function lastTurns(messages: readonly ThreadMessage[]): readonly ThreadMessage[] {
  let start = messages.length;
  for (let turns = 0; start > 0 && turns < shownTurns; ) {
    start--;
    if (messages[start]?.role === "user") turns++;
  }
  return messages.slice(start);
}

/** An address that leads to the memory of this page. */
function withoutPageUrl(paint: ToolBodyPaint): ToolBodyPaint {
  return paint.imageUrl?.startsWith("blob:") ? { ...paint, imageUrl: null } : paint;
}
