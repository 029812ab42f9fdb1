/*
 * Draws the box of threads that stands beside the open pill: a header with a button for a new
 * thread, and a list of rows of fixed height. The rows come from page.state.shelf and no state is
 * kept here; each press goes back to the page, either as enterText or as a message that names the
 * thread. The box registers as a piece and carries the hit mark, so that it is part of the window
 * and takes the pointer.
 */
import { t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { AmbientShelfItem } from "#shared/types/ambient.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { StatusDot } from "../../components/icon/status-dot.tsx";
import { RowList } from "../../components/list/row-list.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";

/**
 * The row's style, the RowList and the height of the box all use this number; if they differed,
 * the list would no longer end at half a row.
 */
const rowHeight = 28;
/** Half a row tells that there are more. */
const shownRows = 5.5;

const Box = styled.div`
  ${surface}
  width: 264px;
  padding: 4px;
  border-radius: 14px;
`;

const Header = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  height: 28px;
  padding: 0 2px 0 8px;
  color: var(--text-muted);
  font-size: 12px;
`;

/**
 * The last child is the button that opens the thread. It is only made transparent, so it keeps its
 * place and can still be reached by keyboard, which shows it through :focus-within.
 */
const Row = styled.div`
  position: relative;
  display: flex;
  align-items: center;
  height: ${rowHeight}px;
  border-radius: 8px;

  &:hover,
  &[data-focused] {
    background: var(--bg-hover);
  }

  &:not(:hover, :focus-within) > :last-child {
    opacity: 0;
  }
`;

/**
 * min-width: 0 lets this button become narrower than its title, which would otherwise push the
 * open button out of the row.
 */
const SelectButton = styled.button`
  display: flex;
  flex: 1;
  gap: 8px;
  align-items: center;
  min-width: 0;
  height: 100%;
  padding: 0 8px;
  border: 0;
  border-radius: 8px;
  background: transparent;
  color: var(--text-primary);
  text-align: start;

  &:focus-visible {
    outline: 1px solid var(--accent);
    outline-offset: -1px;
  }
`;

const Title = styled.span`
  ${oneLine}
`;

const Review = styled.span`
  flex: none;
  color: var(--blue);
`;

/** The space's conversations. One that is chosen is gone on with here. */
export const AmbientShelf = observer(function AmbientShelf({ page }: { page: AmbientPage }) {
  const piece = usePiece<HTMLDivElement>();
  const { shelf } = page.state;
  // Three threads give 84px, ten give 5.5 rows or 154px, and an empty shelf gives 0, which leaves
  // the header alone.
  const height = Math.min(shelf.length, shownRows) * rowHeight;
  return (
    <Box ref={piece} data-ambient-hit="" data-ambient-shelf="">
      <Header>
        {t`Threads`}
        <ChromeIconButton
          $size={24}
          aria-label={t`New thread`}
          onClick={() => page.enterText("newThread")}
        >
          <PlusIcon />
        </ChromeIconButton>
      </Header>
      <RowList
        rows={shelf}
        rowHeight={rowHeight}
        keyOf={({ id }) => id}
        currentKey={null}
        style={{ height }}
      >
        {(item) => <ShelfRow key={item.id} item={item} page={page} />}
      </RowList>
    </Box>
  );
});

/**
 * The two buttons are siblings, since a button can't hold another. A title that is missing or
 * blank falls back to the words for a new thread. A false focused becomes undefined, because
 * data-focused="false" would still match the style's selector.
 */
function ShelfRow({ item, page }: { item: AmbientShelfItem; page: AmbientPage }) {
  const { id: threadId, title, streaming, needsReview, focused } = item;
  return (
    <Row data-focused={focused || undefined}>
      <SelectButton
        type="button"
        aria-current={focused}
        onClick={() => page.send({ type: "selectThread", threadId })}
      >
        <StatusDot isStreaming={streaming} isUnread={needsReview} />
        <Title>{title?.trim() || t`New thread`}</Title>
        {needsReview && <Review>· {t`Needs review`}</Review>}
      </SelectButton>
      <ChromeIconButton
        $size={28}
        aria-label={t`Open in Tovane`}
        onClick={() => page.send({ type: "openThread", threadId })}
      >
        <ArrowSquareOutIcon />
      </ChromeIconButton>
    </Row>
  );
}
