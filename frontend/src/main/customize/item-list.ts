import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

// The lists of skills and of apps look alike.

/** Has the choice which items show, and at the other end the button for a new one. */
export const ItemListBar = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
`;

/** Its rows stand in as many columns as fit. */
export const ItemGrid = styled.div`
  display: grid;
  grid-template-columns: repeat(auto-fill, minmax(min(300px, 100%), 1fr));
  gap: 4px 40px;
`;

export const NoItems = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: ${spacing.md}px;
  padding: 48px 0;
  color: var(--text-muted);
  font-size: 14px;
  text-align: center;
`;
