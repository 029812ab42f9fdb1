/*
 * Shows the connector catalogue under a search field. The field writes its text to the connections
 * store, and that text decides what stands below: the search results, or the sections for
 * installed, recommended and categorised connectors. Sections reads its lists from the connectors
 * store and passes them to Section, which draws the cards. Asking for more of a category goes back
 * to the store by the category's key.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ReactNode, useDeferredValue } from "react";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import {
  CatalogGrid,
  CatalogSection,
  CatalogSections,
  CatalogSectionTitle,
  CatalogShowMoreRow,
  gridItemHeight,
} from "../../../components/catalog/catalog-layout.tsx";
import { DrawnNearView } from "../../../components/catalog/drawn-near-view.tsx";
import { ShowMoreButton } from "../../../components/form/show-more-list.tsx";
import { SlashSearchInput } from "../../../components/form/slash-search-input.tsx";
import { runtime } from "../../../runtime.ts";
import { ConnectorCard } from "./connector-card.tsx";
import { ConnectorResults } from "./connector-results.tsx";

const connectors = connectorsOf(runtime);

/** What can be connected, by categories or as a search finds it. */
export const ConnectorCatalog = observer(function ConnectorCatalog() {
  const { connections } = runtime;
  // Typing updates the field at once, while the switch between sections and results may follow in
  // a later render. A query of blanks alone counts as no search and leaves the sections in place.
  const isSearching = useDeferredValue(connections.searchQuery.trim() !== "");
  return (
    <>
      <SlashSearchInput
        value={connections.searchQuery}
        placeholder={t`Search integrations`}
        onChange={(query) => connections.setSearchQuery(query)}
      />
      {isSearching ? <ConnectorResults /> : <Sections />}
    </>
  );
});

const Sections = observer(function Sections() {
  const { categorySections, installedItems, recommendedItems } = connectors;
  return (
    <CatalogSections>
      <Section title={t`Installed`} count={installedItems.length} items={installedItems} />
      <Section title={t`Recommended`} items={recommendedItems} />
      {categorySections.map(({ key, title, items, hasMore }) => (
        <Section key={key} title={title} items={items}>
          {hasMore && (
            <CatalogShowMoreRow>
              <ShowMoreButton onClick={() => connectors.showMoreCategory(key)}>
                {t`Show more`}
              </ShowMoreButton>
            </CatalogShowMoreRow>
          )}
        </Section>
      ))}
    </CatalogSections>
  );
});

interface SectionProps {
  title: string;
  /**
   * Stands with the title; only the installed section passes it.
   */
  count?: number;
  items: readonly ConnectorItem[];
  children?: ReactNode;
}

function Section({ title, count, items, children }: SectionProps) {
  // An empty list leaves no bare heading behind. Its children, such as the "Show more" row, go
  // with it.
  if (items.length === 0) return null;
  return (
    <CatalogSection>
      <CatalogSectionTitle count={count}>{title}</CatalogSectionTitle>
      <CatalogGrid>
        {items.map((item) => (
          <DrawnNearView key={item.id} height={gridItemHeight}>
            <ConnectorCard item={item} />
          </DrawnNearView>
        ))}
      </CatalogGrid>
      {children}
    </CatalogSection>
  );
}
