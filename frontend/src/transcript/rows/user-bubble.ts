import styled, { css } from "styled-components";
import { messageProseStyle } from "../../components/prose/message-prose.ts";
import { selectableTextStyle } from "../../components/prose/selectable-text.ts";
import { tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";

const collapsedHeightPx = 96;
const filesAllowancePx = 82;
/** So much of a transcript's pane, at most, does the question take that stays on top of its answer. */
export const stickyQuestionHeight = "20cqh";
export const USER_BUBBLE_FADE_HEIGHT = 56;
/** The right inset of a bubble whose stop button stands beside its one line. */
export const userBubbleInsetBesideStop = 54;

/** Its words alone may stay on top, so what files take comes on top of that. */
function userBubbleMaxHeight(hasFiles = false): string {
  const words = `min(${collapsedHeightPx}px, ${stickyQuestionHeight})`;
  return hasFiles ? `calc(${words} + ${filesAllowancePx}px)` : words;
}

/** The height that an element would have if it did not cut its content off. */
function measureContentHeight(element: Element): number {
  const { paddingTop, paddingBottom } = getComputedStyle(element);
  return [...element.children]
    .filter((child) => getComputedStyle(child).position !== "absolute")
    .reduce(
      (height, child) => height + child.getBoundingClientRect().height,
      Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom),
    );
}

export function isTruncated(bubble: Element): boolean {
  const cap = Number.parseFloat(getComputedStyle(bubble).maxHeight);
  return measureContentHeight(bubble) > cap + 1;
}

const fade = css`
  &::after {
    content: "";
    position: absolute;
    inset: auto 0 0;
    height: min(${USER_BUBBLE_FADE_HEIGHT}px, 60%);
    background: linear-gradient(transparent, ${tint("--bubble-bg", 0.55)} 45%, var(--bubble-bg));
    pointer-events: none;
  }
`;

interface BubbleProps {
  $hasFiles?: boolean;
  $isTruncated?: boolean;
  $stopPlacement?: "center" | "bottom";
}

export const UserMessageBubble = styled.div<BubbleProps>`
  --bubble-bg: var(--bg-elevated);
  position: relative;
  width: 100%;
  max-height: ${({ $hasFiles }) => userBubbleMaxHeight($hasFiles)};
  padding: ${({ $hasFiles }) => ($hasFiles ? 8 : 10)}px 14px 10px;
  padding-right: ${({ $stopPlacement }) => ($stopPlacement === "center" ? userBubbleInsetBesideStop : 14)}px;
  overflow: hidden;
  border: 0.5px solid var(--border);
  background: var(--bubble-bg);
  color: var(--text-primary);
  ${messageProseStyle}
  ${selectableTextStyle}
  ${smoothCorners("40px")}
  ${({ $isTruncated }) => $isTruncated && fade}

  &:hover {
    border-color: var(--border-visible);
  }

  a {
    cursor: pointer;
  }

  > ul {
    padding-bottom: 6px;
  }
`;
