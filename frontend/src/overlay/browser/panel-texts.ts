/*
 * Shared text styles for panels: a heading in body size and a smaller, muted note.
 */
import styled from "styled-components";
import { fontSizes } from "../../components/tokens/sizes.ts";

export const PanelTitle = styled.h2`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
`;

export const PanelNote = styled.p`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;
