/*
 * Draws one conversation as a column: the message body on top, an image preview when one is open,
 * and a foot that holds the approval card, the turn banner and the composer. The tab supplies the
 * thread and the place to scroll to, and the rest is read from the thread's stores inside
 * observers, so a part redraws when what it has read changes. Dropped files go to the main input,
 * and dropping is off while a message is being edited. The pane is keyed by thread id, so a tab
 * that moves to another thread mounts it afresh and carries no local state over.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useCallback } from "react";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/thread/display/blocks/render-block.ts";
import type { ThreadTab } from "#shared/runtime/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button } from "../components/button/button.tsx";
import { bodyLineHeight, fontSizes, spacing } from "../components/tokens/sizes.ts";
import { addComposerFiles } from "../composer/attachments/add-composer-files.ts";
import { ComposerDropZone } from "../composer/attachments/composer-drop-zone.tsx";
import { ImageLightboxModal } from "../transcript/index.ts";
import { ApprovalCard, TurnBanner } from "./cards.tsx";
import { EditInput, MainInput } from "./inputs.tsx";
import { MessageRow } from "./message-row.tsx";
import { columnPadding, Line, Note, Stack } from "./parts.ts";
import { ThreadScroller } from "./scroller/thread-scroller.tsx";

/**
 * Both minimums are zero because a flex item otherwise refuses to shrink below its content; a long
 * transcript would then push the foot out of view instead of scrolling.
 */
const Pane = styled.section`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
  min-height: 0;
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
`;

const Middle = styled(Line)`
  flex: 1;
  align-content: center;
  justify-content: center;
`;

const Foot = styled(Stack)`
  padding: ${spacing.md}px ${columnPadding} ${spacing.xl}px;
`;

/** A conversation in plain rows, with all that it takes to hold one. */
export const ThreadPane = observer(function ThreadPane({ tab }: { tab: ThreadTab }) {
  const thread = tab.content;
  if (!thread) return null;
  // A channel with a chip gets a button that opens the channel, and the main input is not mounted
  // at all.
  const { chip } = thread.channel;
  return (
    <ComposerDropZone
      disabled={thread.composer.editingMessageId !== null}
      onFilesDropped={(files) => void addComposerFiles(thread.composer.input, files)}
      onError={(message) => thread.runtime.toast.error(message)}
    >
      <Pane data-allow-shell-tab-focus="true" key={thread.threadId}>
        <Body tab={tab} thread={thread} />
        <Preview thread={thread} />
        <Foot>
          {thread.display.scroll.canShowScrollButton && (
            <Button
              style={{ position: "absolute", alignSelf: "center", marginTop: -56 }}
              onClick={() => thread.display.scroll.requestPinToLatest()}
            >{t`Scroll to bottom`}</Button>
          )}
          <ApprovalCard thread={thread} />
          <TurnBanner thread={thread} />
          <DetachedEdit thread={thread} />
          {chip ? (
            <Button onClick={() => thread.channel.open()}>{chip.label}</Button>
          ) : (
            <MainInput thread={thread} />
          )}
        </Foot>
      </Pane>
    </ComposerDropZone>
  );
});

const Preview = observer(function Preview({ thread: { display } }: { thread: Thread }) {
  // A missing or empty text is falsy and draws nothing, so the lightbox is mounted only while
  // there is an image to show.
  const url = display.previewContent?.text;
  return url && <ImageLightboxModal src={url} onClose={() => display.closePreviewContent()} />;
});

/** An edit whose message is not loaded, or was deleted elsewhere. */
const DetachedEdit = observer(function DetachedEdit({ thread }: { thread: Thread }) {
  const { composer, history } = thread;
  const messageId = composer.editingMessageId;
  const input = messageId && composer.getEditInput(messageId);
  // Index 0 is a loaded first message, hence the comparison instead of a truth test. Before
  // hydration a negative index proves nothing, as the message may still arrive, so the detached
  // input waits for it.
  if (!input || composer.editingMessageIndex >= 0 || !history.hydrated) return null;
  return <EditInput thread={thread} messageId={messageId} input={input} />;
});

const Body = observer(function Body({ tab, thread }: { tab: ThreadTab; thread: Thread }) {
  // Keeps one function per thread, so that a redraw caused by a new view or scroll target does not
  // hand the scroller a changed `renderRow`.
  const renderRow = useCallback(
    (block: RenderBlock) => <MessageRow thread={thread} block={block} />,
    [thread],
  );
  const { contentLoad } = thread.display;
  const view = contentLoad.bodyView;
  if (view === "thread") {
    return (
      <ThreadScroller
        store={thread}
        renderRow={renderRow}
        target={{ messageId: tab.scrollToMessageId, segmentId: tab.scrollToSegmentId }}
        onScrollComplete={() => tab.scrollTo({})}
      />
    );
  }
  // Built while drawing, so that the texts follow the active language. The "thread" view has
  // returned above, and what remains of the view type indexes this object.
  const texts = {
    blank: "",
    empty: t`No messages yet.`,
    loading: t`Loading`,
    offline: t`No connection.`,
    failed: t`Couldn't load this conversation.`,
  };
  return (
    <Middle>
      <Note>{texts[view]}</Note>
      {view === "failed" && (
        <Button onClick={() => contentLoad.retryContentLoad()}>{t`Retry`}</Button>
      )}
    </Middle>
  );
});
