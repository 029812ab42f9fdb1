/*
 * Shows the connectors that a search has found, in rows of two, and draws only the rows near the
 * visible part. ConnectorResults handles the empty case and the count, while Rows reads the same
 * list from the store and works out which rows to draw.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useRef } from "react";
import { connectorsOf } from "#shared/runtime/connections/connectors.ts";
import {
  CatalogEmpty,
  CatalogSection,
  CatalogSectionTitle,
  CatalogVirtualRow,
  CatalogVirtualViewport,
} from "../../../components/catalog/catalog-layout.tsx";
import { useRowsInView } from "../../../components/list/use-rows-in-view.ts";
import { runtime } from "../../../runtime.ts";
import { ConnectorCard } from "./connector-card.tsx";

/**
 * Rows are placed by this number alone, so it has to match the height at which a row of cards is
 * really drawn; otherwise they overlap or leave gaps.
 */
const rowHeight = 64;
const cardsInRow = 2;
const spareRows = 5;

/** What a search finds, which may be the whole catalogue: only what is in view is drawn. */
export const ConnectorResults = observer(function ConnectorResults() {
  const { visibleItems } = connectorsOf(runtime);
  if (visibleItems.length === 0) {
    return <CatalogEmpty>{t`No integrations match your search.`}</CatalogEmpty>;
  }
  return (
    <CatalogSection>
      <CatalogSectionTitle count={visibleItems.length}>{t`Search results`}</CatalogSectionTitle>
      <Rows />
    </CatalogSection>
  );
});

const Rows = observer(function Rows() {
  const { visibleItems } = connectorsOf(runtime);
  const scroller = useRef<HTMLDivElement>(null);
  const { start, end } = useRowsInView(scroller, rowHeight, spareRows);
  // Rounds up so that an odd last card gets a row: 7 items make 4 rows and a height of 256.
  const count = Math.ceil(visibleItems.length / cardsInRow);
  // After a new search the list may be shorter than the scroll position, so end is cut to count
  // and a negative length becomes 0. With 4 rows, start 2 and end 12 give rows 2 and 3; start 6
  // gives none.
  const rows = Array.from(
    { length: Math.max(0, Math.min(end, count) - start) },
    (_, i) => start + i,
  );
  return (
    <CatalogVirtualViewport ref={scroller}>
      <div style={{ position: "relative", height: count * rowHeight }}>
        {rows.map((row) => (
          <CatalogVirtualRow key={row} style={{ top: row * rowHeight }}>
            {visibleItems.slice(row * cardsInRow, (row + 1) * cardsInRow).map((item) => (
              <ConnectorCard key={item.id} item={item} />
            ))}
          </CatalogVirtualRow>
        ))}
      </div>
    </CatalogVirtualViewport>
  );
});
