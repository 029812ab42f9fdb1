/*
 * Draws one turn of the transcript, either a user's text and files as a bubble or an assistant's
 * blocks as a card. The card divides its blocks into settled ones, which stand in a scrolling box,
 * and a live one, which is handed to a status row below. The box follows its end while the turn is
 * live, unless the reader has scrolled up. Bubble, card and box each register through usePiece, so
 * that the window is cut to them.
 */
import { observer } from "mobx-react-lite";
import { type ReactNode, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { ChipDisplayMode } from "../../components/links/link-context.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import {
  pickLiveBlock,
  settledBlocks,
  TranscriptBlockRow,
  type TranscriptTurn,
} from "../../transcript/index.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";
import { LiveStatusRow } from "./live-status-row.tsx";

/** Whoever reads at the end goes on with it. */
const slackPx = 8;

const Bubble = styled.div`
  ${surface}
  flex: none;
  align-self: flex-end;
  max-width: 76%;
  max-height: 28vh;
  overflow: clip;
  padding: 8px 14px;
  border-radius: 18px;
  font-size: 14px;
  overflow-wrap: anywhere;
`;

/**
 * A clipped box is no scroll container, so without min-height: 0 it would not shrink below its
 * content in a low window. Of the two height limits the second is tighter in low windows: at 500px
 * it gives 352px, where 72vh would give 360px.
 */
const Card = styled.div`
  ${surface}
  display: flex;
  flex: 0 1 auto;
  flex-direction: column;
  width: 100%;
  min-height: 0;
  max-height: min(72vh, 100vh - 148px);
  padding: 12px 16px;
  overflow: clip;
  border-radius: 18px;
  font-size: 14px;

  /* That would make them flat before it is cut. */
  [data-ambient-clip] > & {
    flex: none;
  }
`;

const Settled = styled.div`
  display: flex;
  flex-direction: column;
  gap: 8px;
  min-height: 0;
  overflow: hidden auto;
  pointer-events: auto;
  user-select: text;

  /* A card is narrower than the lines of a page. */
  &&& [data-segment="text"],
  &&& [data-segment="text"] > * > * {
    max-width: 100%;
  }
`;

interface UserBubbleProps {
  block: RenderBlock;
  display: ThreadDisplay;
}

/**
 * A file without a path is keyed by its place in the list. Without a fileName the chip shows what
 * follows the last slash, so "docs/a.pdf" gives "a.pdf", and a path without a slash is shown
 * whole.
 */
export const UserBubble = observer(function UserBubble({ block, display }: UserBubbleProps) {
  const row = display.rowViewFor(block.messageId);
  if (!row?.textContent && !row?.files.length) return null;
  return (
    <BubblePiece>
      {row.textContent && <TranscriptBlockRow shell="bare" {...{ block, display }} />}
      <ChipDisplayMode value="block">
        {row.files.map(({ path, fileName }, place) => (
          <div key={path || place}>
            <ResourceChip href={path} interactive={false}>
              {fileName ?? path.slice(path.lastIndexOf("/") + 1)}
            </ResourceChip>
          </div>
        ))}
      </ChipDisplayMode>
    </BubblePiece>
  );
});

/**
 * usePiece registers its element once, on mount. UserBubble may draw nothing at first, so the hook
 * sits in a component that mounts together with the element.
 */
function BubblePiece({ children }: { children: ReactNode }) {
  return <Bubble ref={usePiece<HTMLDivElement>()}>{children}</Bubble>;
}

interface AssistantCardProps {
  turn: Extract<TranscriptTurn, { kind: "assistant" }>;
  isLive: boolean;
  page: AmbientPage;
}

/** What the agent has said and done, and in one line what it does now. */
export const AssistantCard = observer(function AssistantCard({
  turn,
  isLive,
  page,
}: AssistantCardProps) {
  const { display } = page;
  // There may be no live block even while the turn is live; the status row then gets a swapKey
  // made from the messageId.
  const liveBlock = pickLiveBlock(display, turn.blocks, isLive);
  const settled = settledBlocks(display, turn.blocks, liveBlock);
  // A live turn keeps its card even with nothing settled, because the status row needs it.
  if (settled.length === 0 && !isLive) return null;
  return (
    <CardPiece>
      {settled.length > 0 && (
        <SettledRows isGrowing={isLive}>
          {settled.map((block) => (
            <TranscriptBlockRow key={block.key} shell="bare" {...{ block, display }} />
          ))}
        </SettledRows>
      )}
      {isLive && (
        <LiveStatusRow
          block={liveBlock}
          swapKey={liveBlock?.key ?? `${turn.messageId}:hold`}
          isBelowText={settled.length > 0}
          page={page}
        />
      )}
    </CardPiece>
  );
});

function CardPiece({ children }: { children: ReactNode }) {
  return <Card ref={usePiece<HTMLDivElement>()}>{children}</Card>;
}

function SettledRows({ isGrowing, children }: { isGrowing: boolean; children: ReactNode }) {
  const box = usePiece<HTMLDivElement>();
  // Starts true, so a growing box begins at its end. It is a ref because a scroll must not cause a
  // render.
  const isAtEnd = useRef(true);
  // Without a dependency list this runs after each render, when new rows may have made the box
  // taller, and before the browser paints, so no jump is seen.
  useLayoutEffect(() => {
    if (isGrowing && isAtEnd.current && box.current) {
      box.current.scrollTop = box.current.scrollHeight;
    }
  });
  return (
    <Settled
      ref={box}
      data-ambient-hit=""
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a height of 500 and 200 in view, a scrollTop of 293 leaves 7px and counts as the
        // end; 292 leaves 8px and does not.
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < slackPx;
      }}
    >
      {children}
    </Settled>
  );
}
