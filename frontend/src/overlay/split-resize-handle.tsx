/*
 * Turns a pointer drag on a strip that fills its view into start, move and end actions. One ref
 * holds where the drag began and doubles as the sign that one is going on.
 */
import { type PointerEvent, useRef } from "react";
import styled from "styled-components";
import { attempt } from "#shared/attempt.ts";
import type { WidgetContentProps } from "./panel-content.ts";

const Strip = styled.div`
  position: fixed;
  inset: 0;
  /* A transparent view takes the pointer only where it has drawn something. */
  background: rgb(0 0 0 / 0.004);
  cursor: col-resize;
  touch-action: none;
`;

/** The grab strip of the divider between chat and work; its opener moves the divider. */
export function SplitResizeHandle({ onAction }: WidgetContentProps) {
  const grabbedAt = useRef<number | null>(null);

  const grab = (event: PointerEvent) => {
    event.preventDefault();
    grabbedAt.current = event.screenX;
    // Capture keeps the moves coming here after the pointer has left the strip.
    attempt(() => event.currentTarget.setPointerCapture(event.pointerId));
    onAction({ type: "grab-start" });
  };
  const move = ({ screenX }: PointerEvent) => {
    if (grabbedAt.current === null) return;
    // Counted from the grab, not from the last move: grabbed at 500, positions 510 and 530 send 10
    // and 30.
    onAction({ type: "grab-move", dx: screenX - grabbedAt.current });
  };
  const release = (event: PointerEvent) => {
    if (grabbedAt.current === null) return;
    // Cleared first, so an up or cancel that still follows sends no second end.
    grabbedAt.current = null;
    attempt(() => event.currentTarget.releasePointerCapture(event.pointerId));
    onAction({ type: "grab-end" });
  };

  return (
    <Strip
      onPointerDown={grab}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
    />
  );
}
