/*
 * Draws a grab strip centred on a panel's edge and turns a press of the primary button into a drag
 * of the panel's resizer. The press captures the pointer and hands over to listeners on the
 * document, which pass on how far the pointer has come. The drag ends on release, on a cancel, or
 * once the resizer answers anything but "resized"; until then iframes ignore the pointer.
 */
import type { ComponentProps, PointerEvent } from "react";
import styled from "styled-components";
import { attempt } from "#shared/attempt.ts";
import type { PanelResizer, ResizeOptions } from "./panel-resizer.ts";

/**
 * In pixels. Half of it goes beyond the edge, and the offset is added to that: an offset of 4
 * places the strip at -20 / 2 - 4 = -14px.
 */
const thickness = 20;

const Strip = styled.div`
  position: absolute;
  z-index: 10;
  touch-action: none;
  -webkit-app-region: no-drag;

  &[aria-orientation="vertical"] {
    top: 0;
    bottom: 0;
    width: ${thickness}px;
    cursor: col-resize;
  }

  &[aria-orientation="horizontal"] {
    right: 0;
    left: 0;
    height: ${thickness}px;
    cursor: row-resize;
  }

  &[data-indicator]::after {
    content: "";
    position: absolute;
    inset: 0;
    margin: auto;
    transition: background-color 0.15s;
  }

  &[aria-orientation="vertical"]::after {
    width: 1.5px;
  }

  &[aria-orientation="horizontal"]::after {
    height: 1.5px;
  }

  &:hover::after {
    background: var(--border-visible);
  }

  &:active::after {
    background: var(--text-secondary);
  }
`;

interface ResizeHandleProps extends ComponentProps<"div"> {
  axis: ResizeOptions["axis"];
  edge: ResizeOptions["edge"];
  offsetPx: number;
  hasIndicator: boolean;
  /**
   * Asked at the press and not while rendering, since the container makes its resizer in a layout
   * effect, after the first render.
   */
  getResizer: () => PanelResizer | null;
}

/** The strip along a panel's edge by which it is dragged. */
export function ResizeHandle(props: ResizeHandleProps) {
  // `style` is taken out so that it can be merged over the computed position. What remains is
  // spread first, so a caller's `role` or `onPointerDown` gives way to the strip's own.
  const { axis, edge, offsetPx, hasIndicator, getResizer, style, ...rest } = props;
  const onPointerDown = (event: PointerEvent) => {
    const resizer = getResizer();
    if (event.button !== 0 || !resizer) return;
    event.stopPropagation();
    // Else a native view beside the panel would take the pointer from the drag.
    attempt(() => event.currentTarget.setPointerCapture(event.pointerId));
    followPointer(resizer, axis === "x" ? "clientX" : "clientY", event.nativeEvent);
  };
  return (
    <Strip
      {...rest}
      role="separator"
      aria-orientation={axis === "x" ? "vertical" : "horizontal"}
      data-indicator={hasIndicator || undefined}
      style={{ [edge]: -thickness / 2 - offsetPx, ...style }}
      onPointerDown={onPointerDown}
      // Else the drag would select the text that it passes over.
      onMouseDown={(event) => event.preventDefault()}
    />
  );
}

/**
 * Reports the whole way since the press, not the step since the last move: pressed at 300, moves
 * to 310 and 325 give 10 and 25.
 */
function followPointer(
  resizer: PanelResizer,
  coordinate: "clientX" | "clientY",
  start: globalThis.PointerEvent,
) {
  const letFramesBe = keepFramesFromPointer();
  // Does not call `endResize`; only a release or a cancel does that as well.
  const stopFollowing = () => {
    letFramesBe();
    document.removeEventListener("pointermove", onMove);
    document.removeEventListener("pointerup", onRelease);
    document.removeEventListener("pointercancel", onRelease);
  };
  const onRelease = () => {
    stopFollowing();
    resizer.endResize();
  };
  const onMove = (event: globalThis.PointerEvent) => {
    // Released outside the window, where the page did not hear of it.
    if ((event.buttons & 1) === 0) return onRelease();
    const result = resizer.resizeBy(event[coordinate] - start[coordinate]);
    if (result === "resized") return;
    // From here on the resizer hears of no further move or release of this drag.
    stopFollowing();
    if (result === "too small") resizer.collapseUnderPointer();
  };
  document.addEventListener("pointermove", onMove);
  document.addEventListener("pointerup", onRelease);
  document.addEventListener("pointercancel", onRelease);
  resizer.beginResize();
}

/** A frame would take the pointer from the drag; answers what gives it back. */
function keepFramesFromPointer(): () => void {
  // Keeps each frame's own inline value, so that one that was already "none" stays so after the
  // drag.
  const frames = Array.from(document.querySelectorAll("iframe"), ({ style }) => ({
    style,
    pointerEvents: style.pointerEvents,
  }));
  for (const { style } of frames) style.pointerEvents = "none";
  return () => {
    for (const { style, pointerEvents } of frames) style.pointerEvents = pointerEvents;
  };
}
