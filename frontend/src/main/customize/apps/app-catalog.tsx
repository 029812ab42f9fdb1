/*
 * Lists the apps of the catalogue with a search field, a filter and a button for asking for a new
 * app. Search text, filter and the resulting rows all live in the shared catalogue object, so this
 * code passes input in and renders what comes out. Installing goes through that same object, while
 * opening a details page goes through the runtime's apps store. The host of the info panel is
 * mounted here too, so the panel can show while this section does.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import { askForApp } from "#shared/runtime/apps/catalog/ask-for-app.ts";
import type { AppCatalogEntry } from "#shared/runtime/apps/catalog/catalog-entry.ts";
import { Button } from "../../../components/button/button.tsx";
import { CatalogListRow } from "../../../components/catalog/catalog-list-row.tsx";
import { InstallButton } from "../../../components/catalog/install-button.tsx";
import { SegmentedControl } from "../../../components/form/segmented-control.tsx";
import { SlashSearchInput } from "../../../components/form/slash-search-input.tsx";
import { CatalogAppIcon } from "../../../components/icon/catalog-app-icon.tsx";
import { runtime } from "../../../runtime.ts";
import { ItemGrid, ItemListBar, NoItems } from "../item-list.ts";
import { AppError } from "./app-error.ts";
import { AppsInfoHost } from "./apps-info.tsx";

/** The section "Apps" of "Customize". */
export const AppCatalog = observer(function AppCatalog() {
  // Looked up from the runtime in each component that needs it, instead of being handed down as a
  // prop.
  const catalog = catalogOf(runtime);
  // An error shows above the list and does not replace it. With no rows, the explanation waits for
  // isRead: before that an empty list means "not known yet", and saying that there are no apps
  // would be premature.
  const { error, filter, filteredRows, installedCount, searchQuery } = catalog;
  return (
    <>
      <SlashSearchInput
        value={searchQuery}
        placeholder={t`Search apps by name or publisher`}
        onChange={(text) => catalog.setSearchQuery(text)}
      />
      <ItemListBar>
        <SegmentedControl
          options={[
            { id: "discover", label: t`Discover` },
            { id: "installed", label: t`Installed`, count: installedCount },
          ]}
          value={filter}
          onChange={(chosen) => catalog.setFilter(chosen)}
        />
        <Button $size="lg" left={<PlusIcon size={14} />} onClick={() => askForApp(runtime)}>
          {t`Create app`}
        </Button>
      </ItemListBar>
      {error && <AppError role="alert">{error}</AppError>}
      {filteredRows.length > 0 ? (
        <ItemGrid>
          {filteredRows.map((app) => (
            <AppRow key={app.catalogId} app={app} />
          ))}
        </ItemGrid>
      ) : (
        catalog.isRead && <NoItems>{whyNone()}</NoItems>
      )}
      <AppsInfoHost />
    </>
  );
});

/**
 * An observer of its own, so that a change in one app can redraw its row without the whole list.
 */
const AppRow = observer(function AppRow({ app }: { app: AppCatalogEntry }) {
  // The second line falls from subtitle to publisher to "Your app", and only null or undefined
  // moves it on. An installed app gets a button without a handler, as a mark; otherwise busy
  // disables the button, so a second click cannot start the same install again.
  const { busy, catalogId, installed, publisher, subtitle } = app;
  return (
    <CatalogListRow
      leading={<CatalogAppIcon app={app} size={44} />}
      title={app.title}
      subtitle={subtitle ?? publisher ?? t`Your app`}
      trailing={
        installed ? (
          <InstallButton installed aria-label={t`Installed`} />
        ) : (
          <InstallButton
            aria-label={t`Install`}
            title={t`Install`}
            disabled={busy}
            onClick={() => void catalogOf(runtime).install(catalogId)}
          />
        )
      }
      onClick={() => runtime.apps.openDetail(catalogId)}
    />
  );
});

/**
 * Called while the catalogue section renders, so its reads are tracked there and the text follows
 * the filter and the search.
 */
function whyNone(): string {
  const { filter, searchQuery } = catalogOf(runtime);
  // The search is tested first because it can empty either list. With the filter on "installed"
  // and a search for "mail", the text speaks of the search and does not claim that nothing is
  // installed.
  if (searchQuery) return t`No apps match your search.`;
  return filter === "installed"
    ? t`You haven't installed any apps yet.`
    : t`No apps available yet.`;
}
