import type { ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import { fontSizes } from "../tokens/sizes.ts";

const uncover = keyframes`
  from { clip-path: inset(0 100% 0 0); }
  to { clip-path: inset(0); }
`;

const DotsBox = styled.span`
  display: inline-block;
  width: 12px;
`;

/** No dot, one, two and three for a quarter of the time each. */
const Dots = styled.span`
  display: inline-block;
  animation: ${uncover} 1.6s steps(4, jump-none) infinite;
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
        <Dots>...</Dots>
      </DotsBox>
    </span>
  );
}
