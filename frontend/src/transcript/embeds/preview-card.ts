import styled from "styled-components";
import { smoothCorners } from "../../components/tokens/corners.ts";

export const PreviewCard = styled.div`
  width: 100%;
  margin: 8px 0;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--bg-main);
  ${smoothCorners("12px")}
`;

/** What a card says while it has nothing to show. */
export const PreviewNote = styled.div`
  padding: 24px 12px;
  color: var(--text-muted);
  font-size: 13px;
  text-align: center;
`;
