import styled, { css } from "styled-components";

export const transcriptColumnPx = 800;

const column = css`
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  width: 100%;
  max-width: ${transcriptColumnPx}px;
  margin-inline: auto;
  transition: opacity 0.3s;
`;

/** Its rows turn their own pointer input on, so that must be overruled. */
const fadedOut = css`
  opacity: 0.25;

  &, & * {
    pointer-events: none !important;
  }
`;

export const UserRowShell = styled.div<{
  $isFadedOut?: boolean;
  $isEditing?: boolean;
  $isUnseen?: boolean;
}>`
  ${column}
  ${({ $isUnseen }) => $isUnseen && "opacity: 0.65;"}
  ${({ $isFadedOut, $isEditing }) => $isFadedOut && !$isEditing && fadedOut}
`;

export const AssistantRowShell = styled.div<{ $isFadedOut?: boolean; $isFooterPinned?: boolean }>`
  ${column}
  ${({ $isFadedOut }) => $isFadedOut && fadedOut}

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
