import styled, { css } from "styled-components";
import { cardRiseIn } from "./rise-in.ts";

/** Holds the place of a picture that is still to come. */
export const posterFrameStyle = css`
  position: relative;
  width: 100%;
  min-height: 160px;
  overflow: hidden;
  background: var(--bg-primary);
  transform-origin: bottom center;
`;

export const PosterImage = styled.img<{ $isVisible: boolean }>`
  display: block;
  width: 100%;
  height: auto;
  max-height: 360px;
  object-fit: contain;
  ${({ $isVisible }) => ($isVisible ? cardRiseIn : "opacity: 0;")}
`;

export const PosterCaption = styled.div`
  position: absolute;
  bottom: 8px;
  left: 10px;
  color: var(--text-muted);
`;

export const clickablePosterStyle = css`
  img {
    transition: filter 150ms ease-out;
  }

  &:hover img {
    filter: brightness(var(--poster-hover-brightness, 1.08));
  }
`;
