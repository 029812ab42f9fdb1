import styled from "styled-components";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";

/** One of a few choices that lie side by side. */
export const ChoiceChip = styled.button.attrs({ type: "button" })`
  display: inline-flex;
  align-items: center;
  justify-content: center;
  gap: ${spacing.field}px;
  min-width: 0;
  height: 30px;
  padding: 0 10px;
  border: 1px solid var(--border);
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 500;
  white-space: nowrap;
  ${smoothCorners("var(--radius-md)")}

  &:hover:enabled {
    background: var(--fill-hover);
    color: var(--text-primary);
  }

  &:focus-visible {
    border-color: var(--border-visible);
  }

  &[aria-pressed="true"] {
    border-color: var(--border-strong);
    background: var(--fill-hover);
    color: var(--text-primary);
  }

  &:disabled {
    opacity: 0.6;
  }
`;
