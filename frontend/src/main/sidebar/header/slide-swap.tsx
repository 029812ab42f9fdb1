/*
 * Swaps one piece of content for another with a vertical slide. The component remembers the slide
 * it showed last; when another key comes in, that slide is kept as the leaving one, in the same
 * grid cell as the new one, until its animation ends. The styles tell the two apart by
 * aria-hidden, so the leaving element must carry it and come first.
 */
import { type ReactNode, useState } from "react";
import styled, { keyframes } from "styled-components";

const slideIn = keyframes`
  from { opacity: 0; transform: translateY(60%); }
`;

const slideOut = keyframes`
  to { opacity: 0; transform: translateY(-60%); }
`;

const Slot = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  height: 100%;
  overflow: clip;

  > * {
    display: flex;
    grid-area: 1 / 1;
    align-items: center;
    justify-content: center;
    animation: 0.28s cubic-bezier(0.2, 0, 0, 1) both;

    @media (prefers-reduced-motion: reduce) {
      /* Without a duration its end is not always reported, and the old content would stay. */
      animation-duration: 1ms;
    }
  }

  > [aria-hidden] {
    animation-name: ${slideOut};
  }

  > [aria-hidden] + * {
    animation-name: ${slideIn};
  }
`;

interface Slide {
  swapKey: string;
  children: ReactNode;
}

/** When the key changes, the old content slides up and out, and the new one in from below. */
export function SlideSwap(slide: Slide) {
  const [shown, setShown] = useState(slide);
  const [leaving, setLeaving] = useState<Slide | null>(null);
  // Setting state while rendering makes React render again before it paints, so the old content is
  // never missing for a frame. With A shown and B passed in, leaving becomes A and shown becomes
  // B; the keys then agree, which stops the repetition.
  if (slide.swapKey !== shown.swapKey) {
    setLeaving(shown);
    setShown(slide);
  }
  // Animation events bubble, so only the end of the wrapper's own animation may remove it, not one
  // from inside its content.
  return (
    <Slot>
      {leaving && (
        <div
          key={leaving.swapKey}
          aria-hidden
          onAnimationEnd={({ target, currentTarget }) =>
            target === currentTarget && setLeaving(null)
          }
        >
          {leaving.children}
        </div>
      )}
      <div key={slide.swapKey}>{slide.children}</div>
    </Slot>
  );
}
