/*
 * Groups the visible blocks of the page's display into turns and draws user turns as bubbles,
 * assistant turns as cards. The list is divided at the index that liveTailStartIndex returns:
 * turns before it go into a clipped box that shrinks first in a low window, the rest stand below
 * it. With no turns nothing is drawn at all.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import {
  groupTranscriptTurns,
  liveTailStartIndex,
  type TranscriptTurn,
} from "../../transcript/index.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { AssistantCard, UserBubble } from "./turns.tsx";

const Turns = styled.div`
  display: flex;
  flex-direction: column;
  gap: 9px;
  width: 100%;

  /* In a low window it gives way to what is asked below it. */
  && {
    flex: 0 1 auto;
    min-height: 0;
  }
`;

/** Older turns are cut off at the top. */
const History = styled(Turns)`
  && {
    flex-shrink: 1000;
  }
  justify-content: flex-end;
  max-height: min(28vh, 240px);
  overflow: clip;
`;

export const AmbientTranscript = observer(function AmbientTranscript({
  page,
}: {
  page: AmbientPage;
}) {
  const { display } = page;
  const turns = groupTranscriptTurns(display.blocks.visibleRenderBlocks);
  if (turns.length === 0) return null;
  const split = liveTailStartIndex(turns);
  const lastReply = turns.findLast(({ kind }) => kind === "assistant")?.key;
  const streamingId = display.isStreamingTailActive ? display.streamingAssistantMessageId : null;
  // While the streaming message has no id yet, the last assistant turn counts as live; once there
  // is an id, the turn with that messageId does, wherever it stands.
  const isLive = (turn: TranscriptTurn) =>
    display.isStreamingTailActive &&
    turn.kind === "assistant" &&
    (streamingId === null ? turn.key === lastReply : turn.messageId === streamingId);
  const draw = (turn: TranscriptTurn) =>
    turn.kind === "user" ? (
      <UserBubble key={turn.key} block={turn.block} display={display} />
    ) : (
      <AssistantCard key={turn.key} turn={turn} isLive={isLive(turn)} page={page} />
    );
  return (
    <Turns>
      {split > 0 && <History data-ambient-clip="">{turns.slice(0, split).map(draw)}</History>}
      {turns.slice(split).map(draw)}
    </Turns>
  );
});
