/*
 * Holds the opened body of an activity row, either as plain content that grows or in a box of
 * limited height that scrolls. In the box, a resize observer on the content keeps a stream at its
 * end, and both growth and scrolling set attributes on the frame, which its styles turn into
 * fades. All of this goes straight to the DOM, so scrolling redraws no component.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { selectableTextStyle } from "../../components/prose/selectable-text.ts";
import { activityLinePx, threadBackground } from "./activity-style.ts";

/** Half a line is cut off, which shows that there is more. */
const maxHeightPx = 6.5 * activityLinePx + 6 * 6;
/**
 * `scrollTop` can be fractional while the heights are rounded, so an exact comparison could miss
 * the end by a part of a pixel.
 */
const slackPx = 1;

export const BodyContent = styled.div`
  display: flex;
  flex-direction: column;
  gap: var(--tool-sibling-gap, 6px);
  padding-block: var(--activity-body-pad);
  color: var(--text-secondary);
  font-size: var(--tool-body-size, 13px);
  line-height: 1.5;
  pointer-events: auto;
  ${selectableTextStyle}
`;

/**
 * The fades belong to the frame and not to the scrolling box, so they stay at its edges while the
 * text moves beneath them, and they let clicks through.
 */
const Frame = styled.div`
  position: relative;

  &::before,
  &::after {
    content: "";
    position: absolute;
    z-index: 1;
    opacity: 0;
    pointer-events: none;
    transition: opacity 0.12s;
  }

  &::before {
    inset: 0 0 auto;
    height: var(--activity-body-pad);
    background: linear-gradient(${threadBackground}, transparent);
  }

  &::after {
    inset: auto 0 0;
    height: 28px;
    background: linear-gradient(transparent, ${threadBackground});
  }

  &[data-more-above]::before,
  &[data-more-below]::after {
    opacity: 1;
  }
`;

/**
 * The limit comes to 6.5 * 26 + 36 = 205px. The reserved gutter keeps lines from wrapping anew
 * when a scrollbar appears.
 */
const ScrollBox = styled.div`
  max-height: ${maxHeightPx}px;
  overflow: hidden auto;
  scrollbar-gutter: stable;
  pointer-events: auto;

  /* Bodies have the colour of titles; the rule tells them apart. */
  & > ${BodyContent} {
    padding-left: 13px;
    background: linear-gradient(var(--border-strong) 0 0) 0 50% / 1px calc(100% - 2 * var(--activity-body-pad)) no-repeat;
  }
`;

interface ScrollingBodyProps {
  isStreaming: boolean;
  children: ReactNode;
}

/** What streams is followed for as long as the reader stays at its end; anything else is read from its start. */
export function ScrollingBody({ isStreaming, children }: ScrollingBodyProps) {
  const boxRef = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box?.firstElementChild) return;
    const endOffset = () => box.scrollHeight - box.clientHeight;
    // Judged before the growth, since the event of the reader's scroll may come only after it.
    let lastEnd = 0;
    const showFades = () => {
      box.parentElement?.toggleAttribute("data-more-above", box.scrollTop > slackPx);
      box.parentElement?.toggleAttribute("data-more-below", box.scrollTop < endOffset() - slackPx);
    };
    // Also runs once when observing begins. `lastEnd` is still 0 then, so a streaming body jumps
    // to its end at once.
    const growth = new ResizeObserver(() => {
      // With a last end of 295 that grows to 321, a reader at 294 or beyond is taken to 321, and
      // one at 200 stays put.
      if (isStreaming && box.scrollTop >= lastEnd - slackPx) box.scrollTop = endOffset();
      lastEnd = endOffset();
      showFades();
    });
    // The content is observed because the box stops growing at its maximum height.
    growth.observe(box.firstElementChild);
    box.addEventListener("scroll", showFades, { passive: true });
    return () => {
      growth.disconnect();
      box.removeEventListener("scroll", showFades);
    };
  }, [isStreaming]);

  return (
    <Frame>
      <ScrollBox ref={boxRef} data-testid="activity-body">
        <BodyContent>{children}</BodyContent>
      </ScrollBox>
    </Frame>
  );
}
