/*
 * Holds the styled pieces that stand around a form's fields: a column that keeps its parts 24px
 * apart, and an error box whose alert role lets screen readers announce it when it appears.
 */
import styled from "styled-components";
import { tint } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { bodyLineHeight, fontSizes, spacing } from "../tokens/sizes.ts";

/** A header and what stands under it. */
export const AuthFormLayout = styled.div`
  display: flex;
  flex-direction: column;
  gap: 24px;
`;

export const AuthFormError = styled.div.attrs({ role: "alert" })`
  padding: ${spacing.md}px ${spacing.lg}px;
  background: ${tint("--error", 0.1)};
  color: var(--error);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
  text-align: center;
  overflow-wrap: anywhere;
  ${smoothCorners("var(--radius-lg)")}
`;
