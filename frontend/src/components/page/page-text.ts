import styled, { css } from "styled-components";
import { bodyLineHeight, fontSizes, spacing } from "../tokens/sizes.ts";

// The texts of settings pages, lists and catalogues. They are labels, not content.

const pageText = css`
  line-height: ${bodyLineHeight};
  cursor: default;
  user-select: none;
`;

export const PageHeader = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.sm}px;
`;

export const PageTitle = styled.h2`
  color: var(--text-primary);
  font-size: 18px;
  font-weight: 600;
  letter-spacing: -0.2px;
  ${pageText}
`;

export const SectionHeading = styled.h3`
  color: var(--text-primary);
  font-size: 15px;
  font-weight: 600;
  ${pageText}
`;

export const PageDescription = styled.p`
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  ${pageText}
`;
