import { css, keyframes } from "styled-components";

const sweep = keyframes`
  from { transform: translateX(-120%); }
  to { transform: translateX(220%); }
`;

const run = keyframes`
  from { background-position: 100% 0; }
  to { background-position: -100% 0; }
`;

interface ShimmerOptions {
  shimmerColor?: string;
  /** Seconds of one pass. */
  duration?: number;
}

/** A band of light that crosses an element while its content loads. */
export function shimmerStyle({
  shimmerColor = "var(--text-primary)",
  duration = 0.8,
}: ShimmerOptions = {}) {
  return css`
    position: relative;
    overflow: hidden;
    isolation: isolate;

    &::after {
      content: "";
      position: absolute;
      inset: 0 auto 0 0;
      width: 42%;
      background: linear-gradient(90deg, transparent, ${shimmerColor}, transparent);
      opacity: 0.55;
      pointer-events: none;
      animation: ${sweep} ${duration}s linear infinite;

      @media (prefers-reduced-motion: reduce) {
        display: none;
      }
    }
  `;
}

interface TextShimmerOptions extends ShimmerOptions {
  baseColor?: string;
  /** How far the light reaches to both sides, in percent. */
  width?: number;
}

/** Light that runs through the letters of a label while its step is under way. */
export function textShimmerStyle({
  baseColor = "var(--text-primary)",
  shimmerColor = "var(--text-primary)",
  duration = 0.8,
  width = 8,
}: TextShimmerOptions = {}) {
  return css`
    background: linear-gradient(
      110deg,
      ${baseColor} ${42 - width}%,
      ${shimmerColor} 50%,
      ${baseColor} ${58 + width}%
    ) 0 0 / 200% 100%;
    background-clip: text;
    color: transparent;
    /* A layer of its own: else each frame would paint what lies around the text, too. */
    will-change: opacity;
    animation: ${run} ${duration}s linear infinite;

    @media (prefers-reduced-motion: reduce) {
      background: none;
      color: ${baseColor};
      animation: none;
    }
  `;
}
