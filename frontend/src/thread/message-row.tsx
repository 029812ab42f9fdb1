/*
 * Draws one row of the transcript, chosen by the kind of its block. Blocks carry ids, and the rows
 * for user messages and assistant segments look up their views in the thread's display, as
 * observers, so a change to a view redraws the rows that read it. A reply can span several
 * segments; the one marked isMessageEnd also draws the status or footer of the whole message. An
 * edit replaces the user's row with EditInput for as long as the view has an editStore.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useCallback } from "react";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/thread/display/blocks/render-block.ts";
import { showRowStatusLabel } from "#shared/runtime/thread/display/message-chrome.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { MessageAttachmentChips } from "../components/attachment/message-attachment-chips.tsx";
import { PlainButton } from "../components/button/button.tsx";
import {
  ActivityRow,
  AssistantRowShell,
  MarkdownRenderer,
  MessageChangesButton,
  SendRetryButton,
  SendStatusLine,
  TranscriptBlockRow,
  TranscriptSegment,
  UserMessageBubble,
  UserRowShell,
} from "../transcript/index.ts";
import { EditInput } from "./inputs.tsx";
import { Note } from "./parts.ts";

/**
 * Hidden by opacity alone, so the keyboard can still reach it, and focus then makes it visible.
 * The rule needs an ancestor with data-row; without one it matches nothing and the button always
 * shows.
 */
const EditButton = styled(PlainButton)`
  position: absolute;
  top: 9px;
  right: 10px;

  [data-row]:not(:hover, :focus-within) & {
    opacity: 0;
  }
`;

const Footer = styled(Note)`
  display: flex;
  align-items: center;
  gap: 6px;
  margin-top: 8px;
`;

interface RowProps {
  thread: Thread;
  block: RenderBlock;
}

export function MessageRow({ thread, block }: RowProps) {
  if (block.kind === "user") return <UserRow thread={thread} block={block} />;
  if (block.kind === "assistant-segment") return <SegmentRow thread={thread} block={block} />;
  return <TranscriptBlockRow block={block} display={thread.display} />;
}

const UserRow = observer(function UserRow({ thread, block: { messageId } }: RowProps) {
  const { composer, display, runtime } = thread;
  const view = display.rowViewFor(messageId);
  if (!view) return null;
  if (view.editStore) {
    return <EditInput thread={thread} messageId={messageId} input={view.editStore} />;
  }
  const { textContent: text, files } = view;
  // Files still being sent have no path yet, so they become chips with a name only: "uploading"
  // with one file a.pdf gives one chip with an empty path. Without a status, or with no sendFiles,
  // the view's own files are shown. Editing starts from those files, not from the chips.
  const unsent = view.sendStatus ? view.sendFiles : [];
  const chips =
    unsent.length > 0 ? unsent.map(({ name }) => ({ path: "", fileName: name })) : files;
  return (
    <UserRowShell data-message-id={messageId} $isUnseen={view.isUnseen}>
      <UserMessageBubble $hasFiles={chips.length > 0}>
        <MessageAttachmentChips files={chips} onImageClick={(url) => display.openPreviewUrl(url)} />
        <div data-segment="text">
          <MarkdownRenderer content={text} plainText />
        </div>
        {!view.message.sender_agent_id && (
          <EditButton $size="sm" onClick={() => composer.startEditMessage(messageId, text, files)}>
            {t`Edit`}
          </EditButton>
        )}
      </UserMessageBubble>
      {view.sendStatus === "uploading" && <SendStatusLine>{t`Uploading`}</SendStatusLine>}
      {view.sendStatus === "failed" && (
        <SendStatusLine $isFailed>
          <span>{t`Didn't send`}</span>
          <SendRetryButton
            onClick={() => runtime.send.retry(messageId)}
          >{t`Retry`}</SendRetryButton>
        </SendStatusLine>
      )}
    </UserRowShell>
  );
});

const SegmentRow = observer(function SegmentRow({ thread, block }: RowProps) {
  const { display } = thread;
  const openImage = useCallback((url: string) => display.openPreviewUrl(url), [display]);
  // May be absent. The shell and, on the last block, ReplyEnd are drawn all the same, since
  // ReplyEnd finds its view by message id alone.
  const view = display.segmentViewFor(block.messageId, block.segmentIndex);
  return (
    <AssistantRowShell $isFadedOut={display.rowViewFor(block.messageId)?.isFadedOut}>
      {view && (
        <TranscriptSegment
          segmentView={view}
          store={thread}
          display={display}
          onImageClick={openImage}
        />
      )}
      {block.isMessageEnd && <ReplyEnd thread={thread} block={block} />}
    </AssistantRowShell>
  );
});

const ReplyEnd = observer(function ReplyEnd({ thread, block }: RowProps) {
  const view = thread.display.rowViewFor(block.messageId);
  if (!view) return null;
  const { blockingReason: reason, blockingStatusLabel: label, showFooter } = view;
  const wrapOwnsStatus = block.spacingRole === "leaf";
  // The status goes before the footer, and a row shows one of them at most.
  if (showRowStatusLabel({ reason, label, showFooter, wrapOwnsStatus })) {
    return <ActivityRow title={label} isStreaming />;
  }
  // The model's name is no reason for a footer by itself: with showFooter true and no changed
  // files, nothing is drawn.
  if (!showFooter || view.changedFiles.length === 0) return null;
  return (
    <Footer>
      {view.modelBadge?.name}
      <MessageChangesButton view={view} thread={thread} />
    </Footer>
  );
});
