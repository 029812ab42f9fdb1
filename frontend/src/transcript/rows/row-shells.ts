import styled, { css } from "styled-components";

export const transcriptColumnPx = 800;

const column = css`
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  width: 100%;
  max-width: ${transcriptColumnPx}px;
  margin-inline: auto;
`;

const fadedOpacity = 0.25;

/** The rows turn their own pointer input on, so that must be overruled. */
const untouchable = css`
  &, & * {
    pointer-events: none !important;
  }
`;

interface UserRowState {
  $isFadedOut?: boolean;
  $isEditing?: boolean;
  $isUnseen?: boolean;
}

const isFaded = ({ $isFadedOut, $isEditing }: UserRowState) => $isFadedOut && !$isEditing;
const userRowOpacity = (row: UserRowState) =>
  isFaded(row) ? fadedOpacity : row.$isUnseen ? 0.65 : 1;

export const UserRowShell = styled.div<UserRowState>`
  ${column}

  /* Not the row itself, whose ground hides the answer that passes behind it. */
  & > * {
    opacity: ${userRowOpacity};
    transition: opacity 0.3s;
  }

  ${(row) => isFaded(row) && untouchable}
`;

export const AssistantRowShell = styled.div<{ $isFadedOut?: boolean; $isFooterPinned?: boolean }>`
  ${column}
  opacity: ${({ $isFadedOut }) => ($isFadedOut ? fadedOpacity : 1)};
  transition: opacity 0.3s;
  ${({ $isFadedOut }) => $isFadedOut && untouchable}

  .assistant-actions {
    opacity: ${({ $isFooterPinned }) => ($isFooterPinned ? 1 : 0)};
    transition: opacity 0.15s;
  }

  &:is(:hover, :focus-within) .assistant-actions {
    opacity: 1;
  }
`;

/** Stands where a row has nothing to show: a list cannot measure a row without height. */
export const RowPlaceholder = styled.div`
  height: 1px;
`;

export const FullWidth = styled.div`
  width: 100%;
  min-width: 0;
`;
