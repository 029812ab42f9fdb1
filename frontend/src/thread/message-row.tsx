import { t } from "@lingui/core/macro";
import { compareShallow } from "mobx";
import { observer } from "mobx-react-lite";
import { memo, useCallback } from "react";
import styled from "styled-components";
import { type RenderBlock, rowGapPx } from "#shared/runtime/thread/display/blocks/render-block.ts";
import { showRowStatusLabel } from "#shared/runtime/thread/display/message-chrome.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { MessageAttachmentChips } from "../components/attachment/message-attachment-chips.tsx";
import { Button, PlainButton } from "../components/button/button.tsx";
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

const EditButton = styled(PlainButton)`
  position: absolute;
  top: 9px;
  right: 10px;

  article:not(:hover, :focus-within) & {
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

export const MessageRows = memo(
  function MessageRows({ thread, blocks }: { thread: Thread; blocks: readonly RenderBlock[] }) {
    const kind = blocks[0]?.kind;
    return (
      <article data-role={kind === "user" || kind === "system" ? kind : "assistant"}>
        {blocks.map((block, index) => (
          <Row key={block.key} {...{ thread, block }} gap={rowGapPx(block, blocks[index + 1])} />
        ))}
      </article>
    );
  },
  (before, now) => before.thread === now.thread && compareShallow(before.blocks, now.blocks),
);

const Row = memo(function Row({ gap, ...row }: RowProps & { gap: number }) {
  const { thread, block } = row;
  const isFramed = block.kind === "user" || block.kind === "assistant-segment";
  return (
    <div data-row={block.kind} style={{ paddingBottom: gap }}>
      {block.kind === "user" && <UserRow {...row} />}
      {block.kind === "assistant-segment" && <SegmentRow {...row} />}
      {!isFramed && <TranscriptBlockRow block={block} display={thread.display} />}
      {block.isActivityStart && block.header?.expanded && <EarlierSteps {...row} />}
    </div>
  );
});

const UserRow = observer(function UserRow({ thread, block: { messageId } }: RowProps) {
  const { composer, display, runtime } = thread;
  const view = display.rowViewFor(messageId);
  if (!view) return null;
  if (view.editStore) {
    return <EditInput thread={thread} messageId={messageId} input={view.editStore} />;
  }
  const { textContent: text, files } = view;
  const unsent = view.sendStatus ? view.sendFiles : [];
  const chips =
    unsent.length > 0 ? unsent.map(({ name }) => ({ path: "", fileName: name })) : files;
  return (
    <UserRowShell $isUnseen={view.isUnseen}>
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
  if (showRowStatusLabel({ reason, label, showFooter, wrapOwnsStatus })) {
    return <ActivityRow title={label} isStreaming />;
  }
  if (!showFooter || view.changedFiles.length === 0) return null;
  return (
    <Footer>
      {view.modelBadge?.name}
      <MessageChangesButton view={view} thread={thread} />
    </Footer>
  );
});

const EarlierSteps = observer(function EarlierSteps({ thread, block: { messageId } }: RowProps) {
  const { display, history } = thread;
  if (!display.segmentViewFor(messageId, 0)?.segment.order) return null;
  const status = display.activityBoundaryStatus(messageId);
  const load = () => {
    if (status === "error") void history.retryActivityPage(messageId);
    else if (display.hasMoreActivity(messageId)) void display.loadOlderActivity(messageId);
    else display.expandActivity(messageId);
  };
  return (
    <Button $size="sm" disabled={status === "loading"} onClick={load}>
      {status === "error" ? t`Retry` : t`Earlier steps`}
    </Button>
  );
});
