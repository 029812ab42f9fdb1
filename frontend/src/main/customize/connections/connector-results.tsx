import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useDeferredValue, useRef } from "react";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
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

const rowHeight = 64;
const columns = [0, 1];
const spareRows = 5;

/** What a search finds. It follows a frame later, so that each letter shows at once. */
export const ConnectorResults = observer(function ConnectorResults() {
  const items = useDeferredValue(connectorsOf(runtime).visibleItems);
  if (items.length === 0) {
    return <CatalogEmpty>{t`No integrations match your search.`}</CatalogEmpty>;
  }
  return (
    <CatalogSection>
      <CatalogSectionTitle count={items.length}>{t`Search results`}</CatalogSectionTitle>
      <Rows items={items} />
    </CatalogSection>
  );
});

/** It may be the whole catalogue, so only what is in view is drawn. */
const Rows = observer(function Rows({ items }: { items: readonly ConnectorItem[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  const { start, end } = useRowsInView(scroller, rowHeight, spareRows);
  const count = Math.ceil(items.length / columns.length);
  const drawn = Math.max(0, Math.min(end, count) - start);
  return (
    <CatalogVirtualViewport ref={scroller}>
      <div style={{ position: "relative", height: count * rowHeight }}>
        {Array.from({ length: drawn }, (_, index) => start + index).map((row) => (
          <CatalogVirtualRow key={row} style={{ top: row * rowHeight }}>
            {columns.map((column) => {
              const item = items[row * columns.length + column];
              // The next search changes the card in this place, which costs less than another one.
              return item && <ConnectorCard key={column} item={item} />;
            })}
          </CatalogVirtualRow>
        ))}
      </div>
    </CatalogVirtualViewport>
  );
});
