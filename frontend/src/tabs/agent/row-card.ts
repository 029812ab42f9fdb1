import styled from "styled-components";
import { Card } from "../../components/page/card.ts";

/** Holds rows from edge to edge. */
export const RowCard = styled(Card)`
  overflow: clip;

  > * + * {
    border-top: 1px solid var(--border);
  }
`;
