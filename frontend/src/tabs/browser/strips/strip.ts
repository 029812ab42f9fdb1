import styled from "styled-components";
import { tint } from "../../../components/tokens/colors.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";

/** Lies between the toolbar and the page that it is about. */
export const Strip = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.xl}px;
  background: var(--fill-subtle);
  font-size: ${fontSizes.small}px;

  &[data-mode="failed"],
  &[data-mode="user_action"] {
    background: ${tint("--orange", 0.14)};
  }
`;
