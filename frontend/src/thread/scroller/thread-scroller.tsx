import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import {
  memo,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffectEvent,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import {
  type RenderBlock,
  rowGapPx,
} from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { OpenTarget } from "#shared/runtime/conversation/thread/history/open-target.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { stickyQuestionHeight } from "../../transcript/index.ts";
import { MissingTurnsStrip, OlderStepsStrip, OlderTurnsStrip } from "./history-strips.tsx";
import { authorOf } from "./message-author.ts";
import { gapBelow } from "./older-history.ts";
import { isAnsweredQuestion, sectionsOf } from "./sections.ts";
import { edgeInsetPx, TranscriptList } from "./transcript-list.ts";

/** The room for the scrollbar, which is kept on both sides, adds 8. */
const sideInsetPx = 16;

const Box = styled.div`
  position: relative;
  flex: 1;
  width: 100%;
  height: 100%;
  min-height: 0;
  padding: ${edgeInsetPx}px ${sideInsetPx}px 0;
  overflow: hidden auto;
  overflow-anchor: none;
  scrollbar-gutter: stable both-edges;
  outline: none;
  contain: strict;
  container-type: size;

  &[aria-busy="true"] {
    opacity: 0;
    pointer-events: none;
  }
`;

const Head = styled.div`
  display: flow-root;
`;

/** Clipped, so that what there is to scroll changes only when the scroll position says so. */
const List = styled.div`
  position: relative;
  overflow-y: clip;
`;

const Sheet = styled.div`
  position: absolute;
  inset-inline: 0;

  /* The last question stays on top through the room below its answer. */
  > :last-child::after {
    content: "";
    display: block;
    height: 100vh;
  }
`;

/** It has no box, so that a question can stick to the top. */
const Article = styled.article`
  display: contents;
`;

const RowBox = styled.div`
  display: flow-root;

  &:is(:hover, :focus-within) .assistant-actions {
    opacity: 1;
  }

  &[data-sticky] {
    position: sticky;
    top: min(0px, ${stickyQuestionHeight} - var(--question-height, 0px));
    z-index: 2;
    pointer-events: none;

    /* Hides what passes behind the round corners of the question. */
    > * {
      background: var(--thread-bg, var(--bg-main));
      pointer-events: auto;
    }

    /* And above it. */
    &::before {
      content: "";
      position: absolute;
      inset: ${-edgeInsetPx}px ${-sideInsetPx}px auto;
      z-index: -1;
      height: ${2 * edgeInsetPx}px;
      background: var(--thread-bg, var(--bg-main));
    }
  }
`;

interface ThreadScrollerProps {
  store: Thread;
  /** Draws a row. A new function draws all rows again, so it should be the same from one time to the next. */
  renderRow(block: RenderBlock): ReactNode;
  /** Gets the element that scrolls. Only the scroller writes its position: call `requestPinToLatest`. */
  scrollRef?: RefObject<HTMLDivElement | null>;
  header?: ReactNode;
  /** The message to put into the middle: of a link, or of the active match of a search. */
  target?: OpenTarget | null;
  /** Tells one match from the next; none for a link. */
  findActiveKey?: string | null;
  /** The target has been reached, or does not exist. */
  onScrollComplete?(): void;
}

/** The transcript of a thread, of which only the rows near the view are drawn. It fills its parent. */
export const ThreadScroller = observer(function ThreadScroller(props: ThreadScrollerProps) {
  return <Transcript key={props.store.threadId} {...props} />;
});

const Transcript = observer(function Transcript(props: ThreadScrollerProps) {
  const { store, renderRow, scrollRef, header, target, findActiveKey, onScrollComplete } = props;
  const { composer, display } = store;
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const [list] = useState(() => new TranscriptList(store, redraw));
  const ownRef = useRef<HTMLDivElement>(null);
  const boxRef = scrollRef ?? ownRef;

  // Measured in the drawing that shows or hides it, since the next one may come after the first frame.
  void [store.isActiveTab, store.isShown];
  const blocks = display.blocks.visibleRenderBlocks;
  const range = list.draw(blocks, display.hasMoreAbove);
  const stripKey = olderStepsRowKey(blocks, display.nestedActivityStripMessageId);

  useLayoutEffect(() => list.attach(boxRef.current as HTMLElement), [list, boxRef]);

  const messageId = target?.messageId;
  const segmentId = target?.segmentId;
  const reportDone = useEffectEvent(() => onScrollComplete?.());
  const wholeTarget = useEffectEvent(() => target);
  useLayoutEffect(() => {
    if (!messageId) return;
    return list.seek({ ...wholeTarget(), messageId, segmentId }, !!findActiveKey, reportDone);
  }, [list, messageId, segmentId, findActiveKey]);

  useLayoutEffect(() => list.update());

  const drawRow = (index: number) => {
    const block = blocks[index] as RenderBlock;
    const isEdited = block.key === composer.editingMessageId;
    const missing = gapBelow(store, blocks, index);
    return (
      <Row
        key={block.key}
        {...{ block, list, renderRow }}
        gap={rowGapPx(block, blocks[index + 1])}
        isSticky={isAnsweredQuestion(blocks, index) && !isEdited}
        strip={block.key === stripKey && <OlderStepsStrip display={display} />}
        lowerStrip={missing && <MissingTurnsStrip thread={store} gap={missing} />}
      />
    );
  };
  return (
    <Box
      ref={boxRef}
      role="log"
      aria-label={t`Messages`}
      aria-live="off"
      aria-busy={blocks.length > 0 && !display.contentLoad.threadSurfaceVisible}
      tabIndex={0}
      data-thread-id={store.threadId}
    >
      <Head ref={list.elements.watch}>
        {header}
        <OlderTurnsStrip display={display} />
      </Head>
      <List ref={list.elements.bindList}>
        <Sheet>
          {sectionsOf(blocks, range).map(({ key, messages }) => (
            <div key={key}>
              {messages.map((indexes) => {
                const first = blocks[indexes[0] as number] as RenderBlock;
                return (
                  <Article
                    key={first.messageId}
                    aria-label={narrowed(() => authorOf(store, first))}
                  >
                    {indexes.map(drawRow)}
                  </Article>
                );
              })}
            </div>
          ))}
        </Sheet>
      </List>
    </Box>
  );
});

interface RowProps extends Pick<ThreadScrollerProps, "renderRow"> {
  block: RenderBlock;
  list: TranscriptList;
  gap: number;
  isSticky: boolean;
  strip: ReactNode;
  lowerStrip: ReactNode;
}

const Row = memo(function Row(props: RowProps) {
  const { block, list, renderRow, gap, isSticky, strip, lowerStrip } = props;
  const { key, kind, messageId } = block;
  const watch = useCallback((row: HTMLDivElement) => list.watchRow(key, row), [list, key]);
  return (
    <RowBox
      ref={watch}
      data-row={kind}
      data-row-of={messageId}
      data-sticky={isSticky || undefined}
      style={{ paddingBottom: gap }}
    >
      {strip}
      {renderRow(block)}
      {lowerStrip}
    </RowBox>
  );
});

/** The first row of a reply below its "Worked for …". */
function olderStepsRowKey(blocks: readonly RenderBlock[], messageId: string | null) {
  if (messageId === null) return null;
  return blocks.find((block) => block.messageId === messageId && block.containerType !== "turn")
    ?.key;
}
