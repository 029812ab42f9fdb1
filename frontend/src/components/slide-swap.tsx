import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styled, { css, keyframes } from "styled-components";

const leave = keyframes`
  to { translate: 0 -100%; opacity: 0; }
`;

const arrive = keyframes`
  from { translate: 0 100%; opacity: 0; }
`;

const Box = styled.span`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  flex: 0 1 auto;
  min-width: 0;
  overflow: clip;
  white-space: nowrap;
`;

const Slide = styled.span<{ $motion: typeof leave | null }>`
  display: flex;
  grid-area: 1 / 1;
  min-width: 0;
  ${({ $motion }) => $motion && css`animation: ${$motion} 0.28s ease both;`}

  & > * {
    white-space: pre;
  }

  @media (prefers-reduced-motion: reduce) {
    /* Without a duration its end is not always reported, and the old content would stay. */
    animation-duration: 1ms;
  }
`;

interface SlideSwapProps {
  id: string;
  height?: number;
  children: ReactNode;
}

/** One line, whose content slides up and away when another with a new id takes its place. */
export function SlideSwap({ id, height = 26, children }: SlideSwapProps) {
  const shown = useRef(children);
  const [swap, setSwap] = useState<{ id: string; leaving?: ReactNode }>({ id });
  if (swap.id !== id) setSwap({ id, leaving: shown.current });
  useLayoutEffect(() => {
    shown.current = children;
  });

  const isSwapping = "leaving" in swap;
  return (
    <Box style={{ height }}>
      {isSwapping && (
        <Slide
          key={`before ${id}`}
          $motion={leave}
          aria-hidden
          onAnimationEnd={({ target, currentTarget }) =>
            target === currentTarget && setSwap({ id })
          }
        >
          {swap.leaving}
        </Slide>
      )}
      <Slide key={id} $motion={isSwapping ? arrive : null}>
        {children}
      </Slide>
    </Box>
  );
}
