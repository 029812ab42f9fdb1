/*
 * Two centred text styles, a heading and a paragraph of at most 420 px, which break long words
 * instead of overflowing.
 */
import styled from "styled-components";
import { bodyLineHeight, fontSizes } from "../components/tokens/sizes.ts";

export const PanelTitle = styled.h2`
  font-size: ${fontSizes.title}px;
  font-weight: 600;
  text-align: center;
  overflow-wrap: anywhere;
`;

export const PanelText = styled.p`
  max-width: 420px;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  text-align: center;
  overflow-wrap: anywhere;
  user-select: text;
`;
