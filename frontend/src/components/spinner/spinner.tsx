import type { CSSProperties } from "react";
import styled from "styled-components";
import { turn } from "./turn.ts";

/**
 * The blades are measured in the box's font size, which is the spinner's size. It is the box that
 * turns, blade by blade: a list with many spinners would keep the page busy if each blade faded.
 */
const Blades = styled.span`
  position: relative;
  display: inline-block;
  flex: none;
  width: 1em;
  height: 1em;
  animation: ${turn} 1s steps(8) infinite;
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

  @media (forced-colors: active) {
    background: ButtonText;
  }
`;

/** The brightest leads; those behind it fade within half a turn. */
const bladeStyles = [0.25, 0.25, 0.25, 0.25, 0.4, 0.55, 0.7, 0.85].map((opacity, index) => ({
  transform: `rotate(${index * 45}deg)`,
  opacity,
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
