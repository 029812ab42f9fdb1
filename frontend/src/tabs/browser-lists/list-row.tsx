import styled from "styled-components";
import { ListRowSubtitle, ListRowTitle } from "../../components/page/list-row.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/** Selected neighbours form one block. */
export const ListRow = styled.div`
  --above: 10px;
  --below: 10px;
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: 0 ${spacing.md}px;
  ${smoothCorners("var(--above) var(--above) var(--below) var(--below)")}

  &:hover {
    background: var(--bg-hover);
  }

  &[data-selected] {
    background: var(--bg-active);
  }

  &[data-selected] + &[data-selected] {
    --above: 0px;
  }

  &[data-selected]:has(+ &[data-selected]) {
    --below: 0px;
  }
`;

export const RowTitle = styled(ListRowTitle)`
  line-height: 18px;
`;

export const RowSubtitle = styled(ListRowSubtitle)`
  font-size: ${fontSizes.small}px;
  line-height: 16px;
`;

/** Shown for the row under the pointer or with the keyboard, and while one of their menus is open. */
export const RowButtons = styled.div.attrs({
  // A press on a button is none on its row.
  onClick: (event: { stopPropagation(): void }) => event.stopPropagation(),
})`
  display: flex;
  flex: none;
  gap: ${spacing.sm}px;

  ${ListRow}:not(:hover, :focus-within) &:not(:has([aria-expanded="true"])) {
    opacity: 0;
  }
`;
