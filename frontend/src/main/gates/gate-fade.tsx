/*
 * Draws the layer that a gate fades with. The layer stays in the tree at opacity 0 when not
 * visible, and is then inert and lets the pointer through; removing it is up to the caller.
 */
import type { ReactNode } from "react";
import styled, { keyframes } from "styled-components";

/**
 * All direct children share one grid cell and so lie on top of each other. The transition names no
 * duration here, since each gate sets its own inline.
 */
const Layer = styled.div`
  inset: 0;
  display: grid;
  grid-template: 100% / 100%;
  background: var(--bg-main);
  transition: opacity cubic-bezier(0.22, 1, 0.36, 1);

  & > * {
    grid-area: 1 / 1;
  }
`;

const Centred = styled.div`
  display: grid;
  place-items: center;
`;

/**
 * Without a `to`, the animation ends at the element's own opacity.
 */
const appear = keyframes`
  from { opacity: 0; }
`;

/** How the content of a gate appears. */
export const FadeIn = styled.div`
  animation: ${appear} 220ms ease-out;
`;

interface GateFadeProps {
  visible: boolean;
  children: ReactNode;
  position?: "fixed" | "absolute";
  zIndex?: number;
  interactive?: boolean;
  center?: boolean;
  fadeMs?: number;
  className?: string;
}

/** A layer over everything beside it, which fades. */
export function GateFade({
  visible,
  children,
  position = "fixed",
  zIndex = 99999,
  interactive = false,
  center = true,
  fadeMs = 180,
  className,
}: GateFadeProps) {
  return (
    <Layer
      className={className}
      inert={!visible}
      style={{
        position,
        zIndex,
        opacity: visible ? 1 : 0,
        transitionDuration: `${fadeMs}ms`,
        pointerEvents: visible && interactive ? "auto" : "none",
      }}
    >
      {center ? <Centred>{children}</Centred> : children}
    </Layer>
  );
}
