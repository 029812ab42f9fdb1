/*
 * Shows optional text followed by three dots that appear one after another, over and over. CSS
 * alone drives it, without a timer or state.
 */
import type { ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import { fontSizes } from "../tokens/sizes.ts";

/**
 * With `step-end` the opacity stays at 0 up to the given percent and then jumps to 1: for 25 that
 * is 0.4s into the 1.6s.
 */
const appearAt = (percent: number) => keyframes`
  from { opacity: 0; }
  ${percent}%, to { opacity: 1; }
`;

const DotsBox = styled.span`
  display: inline-block;
  width: 12px;
`;

/** No dot, one, two and three for a quarter of the time each. */
const Dot = styled.span`
  animation: ${appearAt(25)} 1.6s step-end infinite;

  & + & {
    animation-name: ${appearAt(50)};
  }

  & + & + & {
    animation-name: ${appearAt(75)};
  }
`;

interface LoadingDotsProps {
  size?: number;
  lineHeight?: number;
  color?: string;
  children?: ReactNode;
}

export function LoadingDots({
  size = fontSizes.small,
  lineHeight = 16,
  color = "var(--text-muted)",
  children,
}: LoadingDotsProps) {
  return (
    <span style={{ fontSize: size, lineHeight: `${lineHeight}px`, color }}>
      {children}
      <DotsBox aria-hidden>
        <Dot>.</Dot>
        <Dot>.</Dot>
        <Dot>.</Dot>
      </DotsBox>
    </span>
  );
}
