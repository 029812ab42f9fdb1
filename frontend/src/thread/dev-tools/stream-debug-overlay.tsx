import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";

const Box = styled.dl`
  position: absolute;
  top: 8px;
  right: 8px;
  z-index: 20;
  display: grid;
  grid-template-columns: minmax(55px, auto) auto;
  gap: 2px 6px;
  padding: 6px 8px;
  border: 1px solid rgb(255 255 255 / 15%);
  border-radius: 6px;
  background: rgb(0 0 0 / 80%);
  color: #fff;
  font: 11px var(--font-mono);
  pointer-events: none;

  dt {
    opacity: 0.6;
  }
`;

const Value = styled.dd<{ $color?: string | false }>`
  margin: 0;
  ${({ $color }) => $color && `color: ${$color}; font-weight: 600;`}
`;

const sourceColors = { SSE: "#6cb2ff", DB: "var(--error)", none: "rgb(255 255 255 / 60%)" };

export const StreamDebugOverlay = observer(function StreamDebugOverlay(props: { thread: Thread }) {
  const { display, stream, threadRow } = props.thread;
  const { isStreaming, isAnyStreaming } = display.turnStatus;
  return (
    <Box>
      <dt>SSE:</dt>
      <Value $color={isStreaming && "var(--success)"}>{isStreaming ? "ON" : "OFF"}</Value>
      <dt>Status:</dt>
      <Value $color={isAnyStreaming && "var(--success)"}>{threadRow?.status ?? "-"}</Value>
      <dt>Source:</dt>
      <Value $color={sourceColors[stream.debugSource ?? "none"]}>{stream.debugSource ?? "-"}</Value>
      <dt>Updates:</dt>
      <Value>{stream.debugUpdateCount}</Value>
    </Box>
  );
});
