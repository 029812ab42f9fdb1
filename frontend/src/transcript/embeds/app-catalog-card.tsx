/*
 * Shows a catalog item that a message refers to: a card when the catalog has an entry for it,
 * otherwise a link. A click on the card opens the item's details, and one control at its side
 * offers the action that fits the entry's state. Lookups and actions go through the shared
 * runtime, so nothing here keeps state about installing.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import type { AppCatalogEntry } from "#shared/runtime/apps/catalog/catalog-entry.ts";
import { visibleMarkdownText } from "#shared/sync/markdown/visible-text.ts";
import { Button } from "../../components/button/button.tsx";
import {
  CardChrome,
  CardDescription,
  CardDescriptionClamped,
  CardHeaderRow,
  CardIconSlot,
  CardInsetBody,
  CardInsetFrame,
  CardTextColumn,
  CardTitle,
} from "../../components/card/card-chrome.ts";
import { CatalogAppIcon } from "../../components/icon/catalog-app-icon.tsx";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../components/menu/options-menu.tsx";
import { useFocusSuccessor } from "../../components/use-focus-successor.ts";
import { runtime } from "../../runtime.ts";

const Card = styled(CardChrome)`
  margin-bottom: 8px;
`;

const Actions = styled.div`
  flex: none;
`;

interface StoreItemEmbedProps {
  catalogItemId: string;
  url: string;
}

export const StoreItemEmbed = observer(function StoreItemEmbed({
  catalogItemId,
  url,
}: StoreItemEmbedProps) {
  // Looked up while drawing, inside the observer, so that the embed can follow the catalog.
  // Without an entry, the chip shows the bare id as its text.
  const view = catalogOf(runtime).viewByCatalogId(catalogItemId);
  return view ? (
    <AppCatalogCard view={view} />
  ) : (
    <ResourceChip href={url}>{catalogItemId}</ResourceChip>
  );
});

/**
 * Empty strings count as missing in the line below the title: the subtitle comes first, then the
 * publisher, then "You".
 */
function AppCatalogCard({ view }: { view: AppCatalogEntry }) {
  const { catalogId, description } = view;
  // Serves the whole card and the connector's button. The actions area stops its clicks from
  // bubbling, or a press on Install would open the details as well. React bubbles events along the
  // component tree, so this also holds for menu items drawn elsewhere in the page.
  const open = () => runtime.apps.openDetail(catalogId);
  const focusSuccessor = useFocusSuccessor();
  return (
    <Card onClick={open}>
      <CardHeaderRow>
        <CardIconSlot>
          <CatalogAppIcon app={view} size={18} />
        </CardIconSlot>
        <CardTextColumn>
          <CardTitle>{view.title}</CardTitle>
          <CardDescription>{view.subtitle || view.publisher || t`You`}</CardDescription>
        </CardTextColumn>
        <Actions {...focusSuccessor} onClick={(event) => event.stopPropagation()}>
          <CardAction view={view} open={open} />
        </Actions>
      </CardHeaderRow>
      {description && (
        <CardInsetFrame>
          <CardInsetBody>
            <CardDescriptionClamped>{visibleMarkdownText(description)}</CardDescriptionClamped>
          </CardInsetBody>
        </CardInsetFrame>
      )}
    </Card>
  );
}

/**
 * The order of the cases matters: a connector offers its accounts even when it is installed, and
 * only other installed apps get the menu.
 */
function CardAction({ view, open }: { view: AppCatalogEntry; open(): void }) {
  // While `busy` is set, the install button receives a label as its loading state; otherwise it
  // receives the falsy value itself.
  const { busy, catalogId, installed, isConnector } = view;
  if (isConnector) return <Button onClick={open}>{t`Manage accounts`}</Button>;
  if (installed) return <AppMenu view={view} />;
  return (
    <Button
      loading={busy && t`Installing…`}
      onClick={() => void catalogOf(runtime).install(catalogId)}
    >
      {t`Install`}
    </Button>
  );
}

/**
 * An app that the user owns can be opened and viewed here but not uninstalled, and the separator
 * goes away together with that item.
 */
function AppMenu({ view: { catalogId, isOwned } }: { view: AppCatalogEntry }) {
  const { apps } = runtime;
  return (
    <OptionsMenu label={t`App options`}>
      <BrowserMenuItem
        onSelect={() => catalogOf(runtime).openApp(catalogId)}
      >{t`Open`}</BrowserMenuItem>
      <BrowserMenuItem onSelect={() => apps.openDetail(catalogId)}>{t`Overview`}</BrowserMenuItem>
      {!isOwned && (
        <>
          <BrowserMenuSeparator />
          <BrowserMenuItem
            onSelect={() => apps.requestUninstall(catalogId)}
          >{t`Uninstall`}</BrowserMenuItem>
        </>
      )}
    </OptionsMenu>
  );
}
