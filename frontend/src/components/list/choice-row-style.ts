import { css } from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";

/** Of a button that is a row of a list in a popover or panel. Each list says which of its rows stands out. */
export const choiceRowStyle = css`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
  padding: ${spacing.field}px ${spacing.md}px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  font-size: ${fontSizes.small}px;
  text-align: left;
  ${smoothCorners("var(--radius-sm)")}
`;
