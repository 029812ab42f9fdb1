import { type CSSProperties, type ReactNode, type Ref, useEffect, useRef } from "react";
import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { cardRiseIn } from "./rise-in.ts";

const Surface = styled.div`
  width: 100%;
  ${cardRiseIn}
`;

/** Has the background of the active chip that it grows out of. */
const Bubble = styled.div`
  display: flex;
  flex-direction: column;
  width: 100%;
  max-height: 500px;
  overflow: hidden;
  border: 0.5px solid var(--border);
  background: var(--bg-primary);
  pointer-events: auto;
  ${smoothCorners("40px")}
`;

interface ExpandingBubbleProps {
  open: boolean;
  children: ReactNode;
  className?: string;
  style?: CSSProperties;
  surfaceRef?: Ref<HTMLDivElement>;
  onExited?: () => void;
}

/** The panel that grows upward out of a chip; it vanishes at once. */
export function ExpandingBubble({
  open,
  children,
  className,
  style,
  surfaceRef,
  onExited,
}: ExpandingBubbleProps) {
  const wasOpen = useRef(open);
  useEffect(() => {
    if (wasOpen.current && !open) onExited?.();
    wasOpen.current = open;
  }, [open, onExited]);

  if (!open) return null;
  return (
    <Surface ref={surfaceRef}>
      <Bubble data-expanded-bubble className={className} style={style}>
        {children}
      </Bubble>
    </Surface>
  );
}
