import { css } from "styled-components";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/** What the rows of files and of commits have in common. */
export const listRowStyle = css`
  padding: 0 ${spacing.lg}px;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  user-select: none;

  &:hover {
    background: var(--fill-faint);
  }

  &[aria-selected="true"] {
    background: var(--fill-hover);
  }
`;
