/*
 * Builds the look of form fields from one base of border, corners and states, plus a background
 * for each variant.
 */
import { css } from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";

/**
 * Wrappers count as focused through :has() when a control inside them is. Hover leaves the border
 * alone during focus.
 */
const fieldStyle = css`
  appearance: none;
  box-sizing: border-box;
  border: 1px solid var(--border);
  outline: none;
  background-clip: padding-box;
  transition: border-color 120ms;
  ${smoothCorners("var(--field-radius, 8px)")}

  &:hover:not(:disabled, :focus-within) {
    border-color: var(--border-strong);
  }

  &:focus-visible,
  &:has(:focus-visible) {
    border-color: var(--border-visible);
  }
`;

export const filledFieldStyle = css`
  ${fieldStyle}
  background-color: var(--field-bg, var(--fill-faint));
`;

export const outlineFieldStyle = css`
  ${fieldStyle}
  background-color: var(--field-outline-bg, transparent);
`;

/** The surfaces of fields by their names. */
export const fieldStyles = { filled: filledFieldStyle, outline: outlineFieldStyle };
