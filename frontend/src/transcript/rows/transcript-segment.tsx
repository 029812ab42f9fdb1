/*
 * Draws one segment of a message in the row that its type calls for: prose with links for text, a
 * compact block for a summary, an unfolding row for thinking, a tool row for a tool call. The
 * streaming flag and the find matches come with the segment view and go on to the child that is
 * drawn. Thread, display and image handler travel together in the rest object. Because of memo, a
 * render of the parent alone does not redraw a segment whose props are still the same objects.
 */
import { memo } from "react";
import type { SegmentView } from "#shared/runtime/conversation/thread/display/messages/segment-views.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { activityKindLabel } from "#shared/tools/activity-kinds.ts";
import { ActivityRow } from "../activity/activity-row.tsx";
import { CompactStreamingMarkdown, MarkdownRenderer } from "../markdown/markdown-renderer.tsx";
import { ToolCallRow } from "../tools/tool-call-row.tsx";
import { AssistantProse } from "./assistant-prose.ts";
import { MessageLinks } from "./message-links.tsx";
import { FullWidth } from "./row-shells.ts";
import { trimRepeatedTail } from "./trim-repeated-tail.ts";

interface TranscriptSegmentProps {
  segmentView: SegmentView;
  /** Without a thread, tool calls are drawn from the display's snapshot. */
  store?: Thread;
  display?: ThreadDisplay;
  onImageClick?(url: string): void;
}

export const TranscriptSegment = memo(function TranscriptSegment({
  segmentView: { segment, isStreaming, findMatches },
  ...context
}: TranscriptSegmentProps) {
  const shown = { isStreaming, findMatches };
  switch (segment.type) {
    case "text":
      return (
        <AssistantProse data-segment="text">
          <MessageLinks display={context.display} messageId={segment.messageId}>
            <MarkdownRenderer
              content={isStreaming ? trimRepeatedTail(segment.content) : segment.content}
              {...shown}
            />
          </MessageLinks>
        </AssistantProse>
      );
    case "summary":
      return (
        <FullWidth data-segment="summary">
          <CompactStreamingMarkdown content={segment.content} {...shown} />
        </FullWidth>
      );
    // The active find match forces this row open, or the reader who steps through matches would
    // land on words that are folded away. Matches that are not active leave it as it is.
    case "thinking":
      return (
        <FullWidth data-segment="thinking" data-testid="thinking-block">
          <ActivityRow
            title={activityKindLabel("thinking", isStreaming)}
            isStreaming={isStreaming}
            autoExpandOnStream={false}
            autoCollapseOnDone
            forceExpanded={findMatches.some(({ range }) => range.active)}
            onUserExpand={() => context.display?.scroll.unpinFollow()}
          >
            <CompactStreamingMarkdown content={segment.content} {...shown} />
          </ActivityRow>
        </FullWidth>
      );
    // The rest object carries the store, the display and the image handler under the names that
    // ToolCallRow expects, so a prop renamed on one side must be renamed on the other.
    case "tool_call":
      return (
        <FullWidth data-segment="tool_call" data-status={segment.status}>
          <ToolCallRow
            tc={segment}
            findMatches={findMatches}
            segmentStreaming={isStreaming}
            {...context}
          />
        </FullWidth>
      );
  }
});
