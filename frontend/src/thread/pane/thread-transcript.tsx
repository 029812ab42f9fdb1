/*
 * Connects a thread to its scroller: it supplies the row renderer, the banner on top, the place to
 * scroll to, the focus ring and the find bar. One ref to the scrolling box is shared by the
 * scroller and the find bar. The find bar's active result comes back through the tab's find store
 * and takes precedence over the tab's own scroll target. The ring and the find bar are observers
 * of their own, so that what they read does not redraw the transcript.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type RefObject, useMemo, useRef } from "react";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadTab } from "#shared/runtime/conversation/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { ChatFileRef } from "#shared/types/chat.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { PictureGateContext } from "../../components/picture-gate.ts";
import { ThreadChromeBanner } from "../chips/thread-chrome-banner.tsx";
import { MessageBlockRow } from "../frames/message-block-row.tsx";
import { ThreadScroller } from "../scroller/thread-scroller.tsx";

/**
 * Shows only while the element with the role "log" has visible focus inside a "data-walking"
 * ancestor. The "+" needs the ring to be the very next sibling of that element in the DOM, so
 * nothing that renders an element may come between the scroller and the ring.
 */
const Ring = styled.div`
  position: absolute;
  inset: 2px;
  z-index: 1;
  display: none;
  border: 2px solid var(--blue);
  border-radius: var(--radius-md);
  pointer-events: none;

  [data-walking] [role="log"]:focus-visible + & {
    display: block;
  }
`;

interface ThreadTranscriptProps {
  tab: ThreadTab;
  thread: Thread;
  onSubmitEdit(messageId: string): void;
}

/** The scroller with its frames, and with the message that it is to show. */
export const ThreadTranscript = observer(function ThreadTranscript({
  tab,
  thread,
  onSubmitEdit,
}: ThreadTranscriptProps) {
  const scrollRef = useRef<HTMLDivElement>(null);
  // The frame and the renderer are rebuilt only when the tab, the thread or the edit handler
  // changes. Built at each redraw, they would hand the scroller a new function every time, even
  // for a mere move to the next find result.
  const renderRow = useMemo(() => {
    const frame = {
      store: thread,
      tab,
      onSubmitEdit,
      onImageClick: (url: string) => thread.display.openPreviewUrl(url),
      onFileClick: (file: ChatFileRef) => thread.display.openPreviewFile(file),
    };
    return (block: RenderBlock) => <MessageBlockRow block={block} {...frame} />;
  }, [tab, thread, onSubmitEdit]);

  // While find has an active result, that is the target; otherwise the tab's message, segment and
  // place are. When the scroller reports that it is done, the tab's own target is replaced by an
  // empty one.
  const hit = tab.findStore?.activeResult;
  return (
    <>
      <PictureGateContext value={thread.display.foreignPictures}>
        <ThreadScroller
          store={thread}
          renderRow={renderRow}
          scrollRef={scrollRef}
          header={<ThreadChromeBanner chrome={thread.display.chrome} />}
          target={
            hit ?? {
              messageId: tab.scrollToMessageId,
              segmentId: tab.scrollToSegmentId,
              place: tab.scrollToPlace,
            }
          }
          findActiveKey={hit?.key}
          onScrollComplete={() => tab.scrollTo({})}
        />
      </PictureGateContext>
      <FocusRing thread={thread} />
      <FindBar tab={tab} thread={thread} boxRef={scrollRef} />
    </>
  );
});

/** Around as much of the transcript as the composer leaves free: its box goes on behind that. */
const FocusRing = observer(function FocusRing({ thread }: Pick<ThreadTranscriptProps, "thread">) {
  // The clearance is read here and not in the parent, so a composer that grows redraws the ring
  // alone.
  return <Ring style={{ bottom: thread.display.scroll.composerClearancePx }} />;
});

interface FindBarProps extends Pick<ThreadTranscriptProps, "tab" | "thread"> {
  boxRef: RefObject<HTMLDivElement | null>;
}

/** Alone follows whether the thread is in view, so that a switch between tabs draws nothing else here. */
const FindBar = observer(function FindBar({ tab, thread, boxRef }: FindBarProps) {
  useFindBar(tab, {
    boxRef,
    name: t`Find in thread`,
    // Passed as a function, so it is asked at the time of a key press rather than fixed at the
    // last render.
    takesKeys: () => thread.takesKeys,
    isShown: thread.isShown,
  });
  return null;
});
