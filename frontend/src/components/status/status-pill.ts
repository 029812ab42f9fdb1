import styled from "styled-components";
import { raised } from "../tokens/colors.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";

/** Says how things stand, over what is shown already. */
export const StatusPill = styled.div`
  position: absolute;
  top: 14px;
  left: 50%;
  z-index: 10;
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  padding: ${spacing.sm}px 10px;
  border: 0.5px solid var(--border-visible);
  border-radius: 14px;
  background: ${raised("--popover-bg")};
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  translate: -50%;
  pointer-events: none;
  transition: opacity 180ms ease-out, transform 180ms ease-out, visibility 180ms;

  &[aria-hidden="true"] {
    visibility: hidden;
    opacity: 0;
    transform: translateY(-5px) scale(0.96);
    transition-duration: 240ms;

    > span {
      animation-play-state: paused;
    }
  }

  @media (prefers-reduced-motion: reduce) {
    > span {
      animation-name: none;
    }
  }
`;
