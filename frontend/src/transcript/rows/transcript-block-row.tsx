/*
 * Turns one render block into its content and, if wanted, the row around it. `TranscriptBlockRow`
 * picks the shell by the kind of block, and `TranscriptBlockContent` picks what goes inside,
 * looking at the header before the kind. Both are observers that look up their message in
 * `display` while rendering, so they follow the observable state they read there. Content that has
 * nothing to show becomes a placeholder with a height, except for a user's message that consists
 * of files alone.
 */
import { observer } from "mobx-react-lite";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import { emptyStatusLabel } from "#shared/runtime/conversation/thread/display/message-chrome.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { ActivityRow } from "../activity/activity-row.tsx";
import { MarkdownRenderer } from "../markdown/markdown-renderer.tsx";
import { ContainerHeaderRow, toggleContainer } from "./container-header-row.tsx";
import { AssistantRowShell, RowPlaceholder, UserRowShell } from "./row-shells.ts";
import { TranscriptSegment } from "./transcript-segment.tsx";
import { UserMessageBubble } from "./user-bubble.ts";

interface BlockProps {
  block: RenderBlock;
  display: ThreadDisplay;
}

/** A whole row, for a transcript that has no frames of its own. */
export const TranscriptBlockRow = observer(function TranscriptBlockRow({
  block,
  display,
  shell = "thread",
}: BlockProps & { shell?: "thread" | "bare" }) {
  const content = <TranscriptBlockContent block={block} display={display} />;
  // A caller with frames of its own gets the content alone, before any row is looked up.
  if (shell === "bare") return content;
  const row = display.rowViewFor(block.messageId);
  // System messages and headers take this shell as well. The row may be missing, in which case the
  // shell is drawn unfaded and without an id.
  if (block.kind !== "user") {
    return (
      <AssistantRowShell $isFadedOut={row?.isFadedOut} data-message-id={row?.id}>
        {content}
      </AssistantRowShell>
    );
  }
  // Without text and files there is nothing for a bubble to hold, so the bare placeholder is
  // returned. This also covers a missing row, which is why `row.id` can be read below.
  if (!row?.textContent && !row?.files.length) return content;
  return (
    <UserRowShell data-message-id={row.id}>
      <UserMessageBubble>{content}</UserMessageBubble>
    </UserRowShell>
  );
});

export const TranscriptBlockContent = observer(function TranscriptBlockContent({
  block: { kind, messageId, segmentIndex, header },
  display,
}: BlockProps) {
  // This must come first: a block with a header is drawn as that header whatever its kind says.
  if (header) {
    const toggle = () => toggleContainer(display, header, messageId);
    return <ContainerHeaderRow header={header} messageId={messageId} onToggleExpand={toggle} />;
  }
  if (kind === "assistant-empty") {
    const { emptyAssistantStatus, sendObstacle } = display.turnStatus;
    // An obstacle to sending outranks the status of the empty answer. If neither gives a label,
    // the placeholder keeps the row measurable.
    const label = sendObstacle ?? emptyStatusLabel(emptyAssistantStatus);
    return label ? <ActivityRow title={label} isStreaming /> : <RowPlaceholder />;
  }
  if (kind === "assistant-segment") {
    const view = display.segmentViewFor(messageId, segmentIndex);
    return view ? <TranscriptSegment segmentView={view} display={display} /> : <RowPlaceholder />;
  }
  // What remains is drawn from the message's row: a system text as an activity title, other text
  // as typed, with its search hits.
  const row = display.rowViewFor(messageId);
  // Files are drawn by the frames.
  if (!row?.textContent) return kind === "user" && row?.files.length ? null : <RowPlaceholder />;
  if (kind === "system") return <ActivityRow title={row.textContent} />;
  return <MarkdownRenderer content={row.textContent} findMatches={row.findMatches} plainText />;
});
