import { css } from "styled-components";
import { slideEasing, slideMs } from "../../components/tokens/motion.ts";

export const chipHeight = 30;
export const slotGap = 6;
export const slotWidth = { min: 100, max: 220 };
/** Between the tabs where others are about to be dropped. */
export const dropGapWidth = 140;
/** Over this width an edge fades behind which more tabs lie. */
export const edgeFade = 24;

/** For whatever comes, goes or moves in the strip. */
export function stripTransition(...properties: string[]) {
  return css`
    @media (prefers-reduced-motion: no-preference) {
      transition: ${properties.map((name) => `${name} ${slideMs}ms ${slideEasing}`).join(", ")};
    }
  `;
}
