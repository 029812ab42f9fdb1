import { css } from "styled-components";

export const chipHeight = 30;
export const slotGap = 6;
export const slotWidth = { min: 100, max: 220 };
/** Over this width an edge fades behind which more tabs lie. */
export const edgeFade = 24;

/** How long whatever comes, goes or moves in the strip takes. */
export const stripMotionMs = 200;
export const stripEasing = "cubic-bezier(0.2, 0, 0, 1)";

export function stripTransition(...properties: string[]) {
  return css`
    @media (prefers-reduced-motion: no-preference) {
      transition: ${properties.map((name) => `${name} ${stripMotionMs}ms ${stripEasing}`).join(", ")};
    }
  `;
}
