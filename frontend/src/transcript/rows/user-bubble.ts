import styled, { css } from "styled-components";
import { messageProseStyle } from "../../components/prose/message-prose.ts";
import { selectableTextStyle } from "../../components/prose/selectable-text.ts";
import { tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";

export const USER_BUBBLE_COLLAPSED_HEIGHT = 96;
export const USER_BUBBLE_FILES_ALLOWANCE = 82;
export const USER_BUBBLE_FADE_HEIGHT = 56;
/** The right inset of a bubble whose stop button stands beside its one line. */
export const USER_BUBBLE_INSET_BESIDE_STOP = 54;

export function userBubbleMaxHeight(base: number, extra = 0): number {
  return base + Math.max(0, extra);
}

/** The height that an element would have if it did not cut its content off. */
export function measureContentHeight(element: Element): number {
  const { paddingTop, paddingBottom } = getComputedStyle(element);
  return [...element.children]
    .filter((child) => getComputedStyle(child).position !== "absolute")
    .reduce(
      (height, child) => height + child.getBoundingClientRect().height,
      Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom),
    );
}

export function isTruncated(height: number, cap: number): boolean {
  return height > cap + 1;
}

const fade = css`
  &::after {
    content: "";
    position: absolute;
    inset: auto 0 0;
    height: ${USER_BUBBLE_FADE_HEIGHT}px;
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
  max-height: ${({ $hasFiles }) =>
    userBubbleMaxHeight(
      USER_BUBBLE_COLLAPSED_HEIGHT,
      $hasFiles ? USER_BUBBLE_FILES_ALLOWANCE : 0,
    )}px;
  padding: ${({ $hasFiles }) => ($hasFiles ? 8 : 10)}px 14px 10px;
  padding-right: ${({ $stopPlacement }) => ($stopPlacement === "center" ? USER_BUBBLE_INSET_BESIDE_STOP : 14)}px;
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
