/*
 * Draws the centred heading block of a form: the title as an h1 and, when the subtitle is a
 * non-empty string, a paragraph under it; without one no paragraph is rendered, so no gap is left.
 */
import styled from "styled-components";
import { spacing } from "../tokens/sizes.ts";

const Header = styled.header`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
  text-align: center;
  text-wrap: balance;
  overflow-wrap: anywhere;
`;

const Title = styled.h1`
  color: var(--text-primary);
  font-family: Georgia, "Times New Roman", serif;
  font-size: 24px;
  font-weight: 400;
  line-height: 1.2;
`;

const Subtitle = styled.p`
  color: var(--text-secondary);
  font-size: 15px;
  line-height: 1.4;
`;

export function AuthFormHeader({ title, subtitle }: { title: string; subtitle?: string }) {
  return (
    <Header>
      <Title>{title}</Title>
      {subtitle && <Subtitle>{subtitle}</Subtitle>}
    </Header>
  );
}
