import styled, { keyframes } from "styled-components";
import { SimpleTooltip } from "../tooltip/simple-tooltip.tsx";

const grow = keyframes`
  from { opacity: 0.5; }
  to { opacity: 0; transform: scale(2.4); }
`;

const Dot = styled.span`
  position: relative;
  flex: none;
  width: 8px;
  height: 8px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: currentColor;

  &[data-pulses]::after {
    position: absolute;
    inset: 0;
    border-radius: 50%;
    background: currentColor;
    content: "";
    animation: ${grow} 2s ease-out infinite;
  }
`;

interface StateDotProps {
  color: string;
  /** What the colour means. */
  label: string;
  /** Something is going on. */
  pulses?: boolean;
}

/** How something stands, in a colour and for whoever asks in words. */
export function StateDot({ color, label, pulses = false }: StateDotProps) {
  return (
    <SimpleTooltip content={label}>
      <Dot role="img" aria-label={label} data-pulses={pulses || undefined} style={{ color }} />
    </SimpleTooltip>
  );
}
