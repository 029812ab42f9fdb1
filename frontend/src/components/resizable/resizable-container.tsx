import {
  type ComponentProps,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import styled from "styled-components";
import { isLaunchRevealComplete, LaunchReveal } from "./launch-reveal.ts";
import { PanelResizer, type ResizeOptions } from "./panel-resizer.ts";
import { ResizeHandle } from "./resize-handle.tsx";

const Outer = styled.div`
  position: relative;
  flex-shrink: 0;
  /* A press on what still slides in would scroll a hidden overflow, and for good. */
  overflow: clip;
  /* The line beside it can be grabbed too. */
  overflow-clip-margin: 1px;

  &[data-axis="x"] {
    height: 100%;
  }

  &[data-axis="y"] {
    width: 100%;
  }

  /* The sizes in the elements' own styles stay, for when the neighbour is back. */
  &[data-fills] {
    flex: 1;
    min-width: 0;

    > * {
      min-width: 100%;
    }
  }
`;

const Inner = styled.div`
  position: relative;
  isolation: isolate;
  height: 100%;
`;

const Backdrop = styled.div`
  position: absolute;
  inset: 0;
  z-index: -1;
  border: 1px solid var(--border);
  border-left: 0;
  border-radius: 0 var(--radius-lg) var(--radius-lg) 0;
  background: var(--bg-sidebar);
`;

const Snapshot = styled.div`
  position: absolute;
  inset: 0;
  z-index: 1;
  opacity: 0;
  pointer-events: none;

  &,
  * {
    -webkit-app-region: no-drag;
  }
`;

/** Lets a strip elsewhere resize the panel. */
export interface ResizableContainerHandle {
  beginResize(): void;
  /** Takes the pointer's way along the axis since the drag began. */
  resizeBy(distance: number): void;
  endResize(): void;
}

interface ResizableContainerProps extends Partial<ResizeOptions> {
  children: ReactNode;
  /** Slides the panel in when the page is first uncovered; for the axis x. */
  revealOnLaunch?: boolean;
  showHandleIndicator?: boolean;
  /** Without a strip to drag. */
  disabled?: boolean;
  /** Takes all the room, while there is no neighbour; for the axis x. */
  fillsParent?: boolean;
  /** Moves the strip outward. */
  handleOffsetPx?: number;
  dragHandleProps?: ComponentProps<"div">;
  ref?: Ref<ResizableContainerHandle>;
}

/** A panel that is resized at one edge, remembers its size and folds when it gets too small. */
export function ResizableContainer({
  children,
  revealOnLaunch = false,
  showHandleIndicator = true,
  disabled = false,
  fillsParent = false,
  handleOffsetPx = 0,
  dragHandleProps,
  ref,
  ...given
}: ResizableContainerProps) {
  const options = withDefaults(given);
  const { axis, edge, collapsed, collapsedSize, animated } = options;
  const outer = useRef<HTMLDivElement>(null);
  const inner = useRef<HTMLDivElement>(null);
  const snapshot = useRef<HTMLDivElement>(null);
  const resizer = useRef<PanelResizer>(null);

  useLayoutEffect(() => {
    if (resizer.current) resizer.current.options = options;
    else if (outer.current && inner.current) {
      resizer.current = new PanelResizer(outer.current, inner.current, options);
    }
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the layout depends on
  useLayoutEffect(() => resizer.current?.layout(), [axis, collapsed, collapsedSize, animated]);

  useLayoutEffect(() => {
    if (axis !== "x" || !inner.current || !snapshot.current || isLaunchRevealComplete()) return;
    const reveal = new LaunchReveal(inner.current, snapshot.current);
    // A panel that is closed at first opens later like any other.
    if (collapsed) return reveal.finish();
    reveal.start();
    return () => reveal.finish();
  }, [axis, collapsed]);

  useImperativeHandle(
    ref,
    () => ({
      beginResize: () => resizer.current?.beginResize(),
      resizeBy(distance) {
        const result = resizer.current?.resizeBy(distance);
        if (result === "too small") resizer.current?.reportCollapse();
      },
      endResize: () => resizer.current?.endResize(),
    }),
    [],
  );

  const isGone = collapsed && collapsedSize === 0;
  // A window that has shrunk since the drag still leaves the neighbour its room.
  const yields = axis === "x" && options.peerMinSize !== undefined && !collapsed;
  const maxWidth = yields && !fillsParent ? `max(50%, 100% - ${options.peerMinSize}px)` : undefined;
  return (
    <Outer ref={outer} data-axis={axis} data-fills={fillsParent || undefined} style={{ maxWidth }}>
      <Inner ref={inner} inert={isGone} style={{ maxWidth: yields ? "100%" : undefined }}>
        {revealOnLaunch && (
          <>
            <Backdrop aria-hidden />
            <Snapshot ref={snapshot} aria-hidden inert data-sidebar-launch-snapshot />
          </>
        )}
        {children}
      </Inner>
      {!disabled && !isGone && (
        <ResizeHandle
          {...dragHandleProps}
          axis={axis}
          edge={edge}
          offsetPx={handleOffsetPx}
          hasIndicator={showHandleIndicator}
          getResizer={() => resizer.current}
        />
      )}
    </Outer>
  );
}

function withDefaults({
  axis = "x",
  edge = axis === "x" ? "right" : "top",
  defaultSize = axis === "x" ? 240 : 260,
  minSize = axis === "x" ? 180 : 140,
  maxSize = axis === "x" ? 400 : 520,
  collapsed = false,
  collapsedSize = 0,
  animated = true,
  ...rest
}: Partial<ResizeOptions>): ResizeOptions {
  return {
    axis,
    edge,
    defaultSize,
    minSize,
    maxSize,
    collapsed,
    collapsedSize,
    animated,
    ...rest,
  };
}
