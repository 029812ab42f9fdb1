import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/thread/display/blocks/render-block.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button } from "../components/button/button.tsx";
import { spacing } from "../components/tokens/sizes.ts";
import { MessageRows } from "./message-row.tsx";
import { columnPadding, Line, Note } from "./parts.ts";

/** Reversed, it scrolls from its end: it stays there as a reply grows, and older pages move nothing. */
const Scroller = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column-reverse;
  padding: 0 ${columnPadding};
  overflow-y: auto;
  contain: strict;
`;

const Content = styled.div`
  flex: 1 0 auto;
  padding-bottom: ${spacing.xl}px;
`;

const Boundary = styled(Line)`
  justify-content: center;
  height: ${3 * spacing.xl}px;
  overflow-anchor: none;
`;

/** From so far beyond the pane, the top and the end of the messages count as reached. */
const nearPx = 400;

export function Transcript({ thread }: { thread: Thread }) {
  const scroller = useRef<HTMLDivElement>(null);
  useEffect(
    () =>
      reaction(
        () => thread.display.scroll.pinToLatestNonce,
        () => scroller.current?.scrollTo({ top: 0 }),
      ),
    [thread],
  );
  return (
    <Scroller ref={scroller} role="log" aria-label={t`Messages`}>
      <End thread={thread} />
      <Content>
        <OlderMessages thread={thread} />
        <Rows thread={thread} />
      </Content>
    </Scroller>
  );
}

const End = observer(function End({ thread: { display, history } }: { thread: Thread }) {
  const mark = useRef<HTMLDivElement>(null);
  const { newestTurnOrder } = history;

  // Observed anew with each turn: pages also gather while the reader stays at the end.
  useEffect(() => {
    if (newestTurnOrder === null || !mark.current) return;
    return whenNear(mark.current, () => display.scroll.releaseOlderPages());
  }, [display, newestTurnOrder]);

  // A tab that is shown again begins at its end.
  useEffect(() => () => display.scroll.releaseOlderPages(), [display]);

  return <div ref={mark} />;
});

const OlderMessages = observer(function OlderMessages({ thread: { history } }: { thread: Thread }) {
  const boundary = useRef<HTMLDivElement>(null);
  const status = history.rootBoundaryStatus;
  const canLoad = history.hydrated && history.hasMoreAbove && status === "idle";

  // Observed anew after each page, which may not have filled the pane.
  useEffect(() => {
    if (!canLoad || !boundary.current) return;
    return whenNear(boundary.current, () => history.loadOlder());
  }, [canLoad, history]);

  return (
    <Boundary ref={boundary}>
      {status === "loading" && <Note>{t`Loading`}</Note>}
      {status === "error" && (
        <>
          <Note>{t`Couldn't load older messages.`}</Note>
          <Button $size="sm" onClick={() => history.retryOldestPage()}>{t`Retry`}</Button>
        </>
      )}
    </Boundary>
  );
});

function whenNear(element: Element, listener: () => void): () => void {
  const nearness = new IntersectionObserver(
    (entries) => entries.at(-1)?.isIntersecting && listener(),
    { root: element.closest("[role=log]"), rootMargin: `${nearPx}px` },
  );
  nearness.observe(element);
  return () => nearness.disconnect();
}

const Rows = observer(function Rows({ thread }: { thread: Thread }) {
  const byMessage = new Map<string, RenderBlock[]>();
  for (const block of thread.display.blocks.visibleRenderBlocks) {
    if (block.isMessageStart) byMessage.set(block.messageId, []);
    byMessage.get(block.messageId)?.push(block);
  }
  return Array.from(byMessage, ([id, blocks]) => (
    <MessageRows key={id} thread={thread} blocks={blocks} />
  ));
});
