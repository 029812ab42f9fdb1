import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";

export const MessageFooterRow = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  width: 100%;
  min-height: 32px;
  margin-top: 8px;
`;

export const MessageFooterActions = styled.div<{ $isHidden?: boolean }>`
  display: flex;
  align-items: center;
  gap: 4px;
  ${({ $isHidden }) => $isHidden && "visibility: hidden;"}
`;

export const MessageActionButton = styled.button.attrs({ type: "button" })`
  display: grid;
  place-items: center;
  width: 32px;
  height: 32px;
  border: none;
  border-radius: 6px;
  background: none;
  color: var(--text-muted);

  &:is(:hover, :focus-visible) {
    background: var(--fill-hover);
    color: var(--text-secondary);
  }
`;

/** Under a user's message, while its files go up or after it has failed. */
export const SendStatusLine = styled.div<{ $isFailed?: boolean }>`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: 8px;
  margin-top: 6px;
  padding-left: 4px;
  color: var(${({ $isFailed }) => ($isFailed ? "--error" : "--text-muted")});
  font-size: 12px;
  line-height: 16px;
`;

export const SendStatusItem = styled.span<{ $isError?: boolean; $isDone?: boolean }>`
  max-width: 220px;
  ${oneLine}
  ${({ $isDone }) => $isDone && "color: var(--text-secondary);"}
  ${({ $isError }) => $isError && "color: var(--error);"}
`;

export const SendRetryButton = styled.button.attrs({ type: "button" })`
  border: none;
  background: none;
  color: var(--text-primary);
  font-weight: 600;
  text-decoration: underline;
  text-underline-offset: 2px;

  &:is(:hover, :focus-visible) {
    opacity: 0.8;
  }
`;
