import { css, keyframes } from "styled-components";

const rise = keyframes`
  from { opacity: 0; transform: translateY(8px) scale(0.92); }
`;

/** How a card's pictures and panels appear: growing out of what lies below them. */
export const cardRiseIn = css`
  transform-origin: bottom center;
  animation: ${rise} 200ms cubic-bezier(0.2, 0.8, 0.2, 1) both;
`;
