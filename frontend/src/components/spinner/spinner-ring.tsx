import styled from "styled-components";
import { turn } from "./turn.ts";

const Ring = styled.span`
  display: inline-block;
  flex: none;
  border-style: solid;
  border-radius: 50%;
  animation: ${turn} linear infinite;
`;

interface SpinnerRingProps {
  size?: number;
  borderWidth?: number;
  color?: string;
  trackColor?: string;
  spinDurationS?: number;
}

export function SpinnerRing({
  size = 32,
  borderWidth = 2,
  color = "var(--accent)",
  trackColor = "var(--border-visible)",
  spinDurationS = 1,
}: SpinnerRingProps) {
  return (
    <Ring
      aria-hidden
      style={{
        width: size,
        height: size,
        borderWidth,
        borderColor: `${color} ${trackColor} ${trackColor}`,
        animationDuration: `${spinDurationS}s`,
      }}
    />
  );
}
