/*
 * Turns the two flags of a thread into a colour and into a dot of that colour. Streaming outranks
 * unread in both, so a thread with both flags pulses in the accent colour. The colour is exported
 * by itself for other icons that show the same state.
 */
import styled, { keyframes } from "styled-components";
import { statusDotStyle } from "../tokens/sizes.ts";

interface ThreadStatus {
  isStreaming: boolean;
  isUnread: boolean;
}

/**
 * Only the middle is given; the start and the end come from the dot's own style.
 */
const pulse = keyframes`
  50% { opacity: ${statusDotStyle.pulseOpacity}; transform: scale(${statusDotStyle.pulseScale}); }
`;

/**
 * Border and fill follow the text colour, so setting that one property colours the whole dot.
 * Unread has no rule of its own and shows the plain filled dot.
 */
const Dot = styled.span`
  display: inline-block;
  flex: none;
  width: ${statusDotStyle.size}px;
  height: ${statusDotStyle.size}px;
  border: ${statusDotStyle.borderWidth}px solid currentColor;
  border-radius: 50%;
  forced-color-adjust: none;
  background: currentColor;
  transition: color 0.3s, background-color 0.3s, opacity 0.3s;

  &[data-status="streaming"] {
    animation: ${pulse} ${statusDotStyle.pulseMs}ms ease-in-out infinite;
  }

  &[data-status="idle"] {
    background: ${statusDotStyle.idleFill};
    opacity: ${statusDotStyle.idleOpacity};
  }
`;

/** The colour that tells whether a thread streams, has news or rests. */
export function statusColor({ isStreaming, isUnread }: ThreadStatus): string {
  if (isStreaming) return "var(--accent)";
  return isUnread ? "var(--blue)" : "var(--text-muted)";
}

export function StatusDot({ isStreaming, isUnread }: ThreadStatus) {
  // The order of these tests must match that of the colour, or animation and colour would
  // disagree.
  const status = isStreaming ? "streaming" : isUnread ? "unread" : "idle";
  return <Dot data-status={status} style={{ color: statusColor({ isStreaming, isUnread }) }} />;
}
