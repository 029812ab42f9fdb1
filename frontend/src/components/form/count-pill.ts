/*
 * A rounded badge for short content, 18px high, that grows sideways with its text.
 */
import styled from "styled-components";

export const CountPill = styled.span`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  min-width: 18px;
  height: 18px;
  padding: 0 5px;
  border-radius: 9px;
  background: var(--fill-hover);
  font-size: 11px;
  font-weight: 600;
`;
