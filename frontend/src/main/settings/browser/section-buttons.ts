/*
 * Lays out a section's buttons in a row that wraps.
 */
import styled from "styled-components";
import { spacing } from "../../../components/tokens/sizes.ts";

export const SectionButtons = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.md}px;
`;
