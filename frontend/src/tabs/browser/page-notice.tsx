import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

/** Stands in the place of a page. */
export const PageNotice = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  padding: ${spacing.xl}px;
  background: var(--browser-frame-bg);
`;
