import type { CSSProperties } from "react";
import styled, { keyframes } from "styled-components";

const bladeCount = 8;

const fade = keyframes`
  from { opacity: 0.85; }
  50%, to { opacity: 0.25; }
`;

/** The blades are measured in the box's font size, which is the spinner's size. */
const Blades = styled.span`
  position: relative;
  display: inline-block;
  flex: none;
  width: 1em;
  height: 1em;
`;

const Blade = styled.span`
  position: absolute;
  top: 0;
  left: 0.435em;
  width: 0.13em;
  height: 0.3em;
  border-radius: 1em;
  background: currentColor;
  transform-origin: center 0.5em;
  animation: ${fade} 1s linear infinite;
`;

/** Each begins an eighth of a turn after the one before, so that the light runs around. */
const bladeStyles = Array.from({ length: bladeCount }, (_, index) => ({
  transform: `rotate(${index * 45}deg)`,
  animationDelay: `${-1.625 + index * 0.125}s`,
}));

interface SpinnerProps {
  size?: number;
  color?: string;
  style?: CSSProperties;
  className?: string;
}

export function Spinner({ size = 16, color = "var(--accent)", style, className }: SpinnerProps) {
  return (
    <Blades className={className} style={{ fontSize: size, color, ...style }} aria-hidden>
      {bladeStyles.map((bladeStyle) => (
        <Blade key={bladeStyle.transform} style={bladeStyle} />
      ))}
    </Blades>
  );
}
