/*
 * Draws one segment of an assistant reply and, on the block that ends the message, the reply's
 * closing row. Views are looked up in the tab by message id and segment index, and the segment is
 * wrapped in contexts that give it the message's links and a file opener bound to that message.
 * The closing row is either the footer, with a notice of an earlier failure above it, or a space
 * of the footer's kind that may hold a status line.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useCallback, useContext, useMemo } from "react";
import { linkViewsByKey } from "#shared/runtime/conversation/links/message-links.ts";
import { showRowStatusLabel } from "#shared/runtime/conversation/thread/display/message-chrome.ts";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import {
  MessageLinksProvider,
  NamedFileOpener,
  type OpenAddress,
} from "../../components/links/link-context.ts";
import {
  ActivityRow,
  AssistantRowShell,
  MessageFooterRow,
  RowPlaceholder,
  SendRetryButton,
  SendStatusLine,
  TranscriptSegment,
} from "../../transcript/index.ts";
import type { FrameProps } from "./frame-props.ts";
import { MessageFooter } from "./message-footer.tsx";

interface EarlierFailureProps {
  view: MessageRowView;
  store: Thread;
}

/** One segment of a reply. The last one also tells how the reply stands. */
export const AssistantSegmentFrame = observer(function AssistantSegmentFrame(props: FrameProps) {
  const { block, store, tab, onImageClick } = props;
  const { display } = store;
  const { messageId } = block;
  const openFile = useContext(NamedFileOpener);
  // Adds the message id to the opener inherited from further out, so a file named in this reply is
  // opened with its message known. The callback keeps its identity between renders, which spares
  // the context's readers needless updates.
  const openOwnFile = useCallback<OpenAddress>(
    (path, options) => openFile(path, options, messageId),
    [messageId, openFile],
  );
  const view = tab.messageViewFor(messageId);
  const segmentView = tab.segmentViewFor(messageId, block.segmentIndex);
  const links = view?.links;
  // An absent view and an empty list both give null. The map is rebuilt only when the links array
  // itself is another one.
  const linksByKey = useMemo(() => (links?.length ? linkViewsByKey(links) : null), [links]);
  // Must stay below the hooks: React needs them to run in the same order on every render,
  // including those where a view isn't there yet.
  if (!view || !segmentView) return <RowPlaceholder />;

  // Consulted only for a block that ends its message, as the && below stops at the others; the
  // footer is pinned when that block is also the last visible one.
  const isLast = () => display.blocks.lastVisibleRenderBlockKey === block.key;
  return (
    <AssistantRowShell
      $isFadedOut={view.isFadedOut}
      $isFooterPinned={block.isMessageEnd && narrowed(isLast)}
      data-role="assistant"
    >
      <MessageLinksProvider value={linksByKey}>
        <NamedFileOpener value={openOwnFile}>
          <TranscriptSegment {...{ segmentView, store, display, onImageClick }} />
        </NamedFileOpener>
      </MessageLinksProvider>
      {block.isMessageEnd && <ReplyEnd {...props} />}
    </AssistantRowShell>
  );
});

/**
 * The notice stays while something is being generated, but its Continue button goes away then, so
 * an earlier reply can't be continued from here during another generation.
 */
const EarlierFailure = observer(function EarlierFailure(props: EarlierFailureProps) {
  const { view, store } = props;
  const { turnStatus } = store.display;
  if (!view.hasFailedEarlier) return null;
  return (
    <SendStatusLine $isFailed style={{ paddingLeft: 0 }}>
      <span>{t`Generation failed`}</span>
      {!turnStatus.isGenerating && (
        <SendRetryButton onClick={() => turnStatus.continueEarlierReply(view.id)}>
          {t`Continue`}
        </SendRetryButton>
      )}
    </SendStatusLine>
  );
});

const ReplyEnd = observer(function ReplyEnd({ block, store, tab }: FrameProps) {
  // Looked up again from the block, because this component gets the row's props and not the view
  // its parent found.
  const view = tab.messageViewFor(block.messageId);
  if (!view) return null;
  const { blockingReason: reason, blockingStatusLabel: label, showFooter } = view;
  if (showFooter) {
    return (
      <>
        <EarlierFailure view={view} store={store} />
        <MessageFooter view={view} thread={store} />
      </>
    );
  }
  // In these two roles a header above can carry the status, so the row's own label may be left
  // out. With the role "turn", wrapOwnsStatus is true for every reason but "waiting"; in other
  // roles it is false.
  const isInWrap = block.spacingRole === "turn" || block.spacingRole === "leaf";
  // The header goes on counting the time while the model is away.
  const wrapOwnsStatus = isInWrap && reason !== "waiting";
  // As tall as the footer that takes its place, which would push the text up.
  return (
    <MessageFooterRow>
      {showRowStatusLabel({ reason, label, showFooter, wrapOwnsStatus }) && (
        <ActivityRow title={label} isStreaming />
      )}
    </MessageFooterRow>
  );
});
