import styled from "styled-components";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

// The rows of chats and agents: a picture, and beside it a title over a subtitle.

/** With the gap to the next row. */
export const rowHeight = 56;
export const leadingSize = 40;

export const RowButton = styled.button.attrs({ type: "button" })`
  display: flex;
  align-items: center;
  gap: 10px;
  width: 100%;
  height: ${rowHeight - 2}px;
  padding: 0 10px 0 ${spacing.md}px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  text-align: start;
  ${smoothCorners("20px")}

  &:focus-visible,
  &[data-menu-open] {
    background: var(--bg-hover);
  }

  @media (hover: hover) {
    &:hover {
      background: var(--bg-hover);
    }
  }

  &[aria-current="true"] {
    background: ${raised("--bg-active")};
  }
`;

/** Grows with the program's own words, where names are cut. */
export const WordsRow = styled(RowButton)`
  height: auto;
  min-height: ${rowHeight - 2}px;
  padding-block: ${spacing.sm}px;

  span {
    white-space: normal;
  }
`;

export const RowText = styled.span`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
`;

export const RowTitle = styled.span`
  font-size: 14px;
  font-weight: 400;
  line-height: 20px;
  ${oneLine}

  &[data-unread] {
    font-weight: 600;
  }
`;

export const RowSubtitle = styled.span`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  line-height: 17px;
  ${oneLine}
`;
